import { Spinner } from '../../../foundation/ui';
import { describePeriod, describeRange } from '../state/date-range';
import type { StudioState } from '../types';

const boxClasses = 'absolute inset-x-4 top-3 mx-auto w-fit max-w-xl rounded-sm border px-3 py-2';

function findHint(state: StudioState): string | null {
  const { symbol, bars, liveConfig, loadedInfo } = state;
  if (bars.length > 0 && state.mode === 'historical') return null;
  if (state.mode === 'historical') {
    if (loadedInfo)
      return `No price data available for ${loadedInfo.symbol} ${describePeriod(loadedInfo.range)}.`;
    return symbol
      ? `Press Load Chart to see ${symbol} ${describePeriod(state)}.`
      : 'Enter a symbol and date range to load chart data.';
  }
  if (liveConfig && bars.length === 0) {
    return `Waiting for live bars for ${liveConfig.symbol}. Keep your IB session running and ensure the symbol is supported for real-time data.`;
  }
  if (!symbol) return 'Enter a symbol and press Start Live.';
  return liveConfig ? null : `Press Start Live to stream ${symbol} in real time.`;
}

function LoadingOverlay({ state }: { state: StudioState }) {
  const symbol = state.symbol || 'selected symbol';
  return (
    <div
      role="status"
      className="absolute inset-0 grid place-content-center justify-items-center bg-page/80"
    >
      <div className="relative mb-3 grid place-items-center text-accent">
        <Spinner className="text-4xl" />
        <div className="absolute flex items-end gap-0.5">
          {[8, 14, 10, 18].map((height, index) => (
            <span
              key={height}
              className="w-1 animate-pulse rounded-full bg-current"
              style={{ height, animationDelay: `${index * 150}ms` }}
            />
          ))}
        </div>
      </div>
      <p className="font-medium">
        {state.mode === 'realtime'
          ? `Preparing live feed for ${symbol}...`
          : `Loading ${symbol} chart for ${describeRange(state) || 'selected date'}...`}
      </p>
      <p className="text-sm text-muted">Syncing price action and volume</p>
    </div>
  );
}

export function ChartMessages({ state }: { state: StudioState }) {
  const { error, coverageNotice, loading } = state;
  if (loading) return <LoadingOverlay state={state} />;
  if (error) {
    return (
      <p role="alert" className={`${boxClasses} border-loss/40 bg-float text-loss`}>
        {error}
      </p>
    );
  }
  const hint = findHint(state);
  return (
    <div role="status" className="pointer-events-none absolute inset-0 grid place-items-center">
      {coverageNotice && (
        // Translucent, since it covers the highest bars.
        <div className={`${boxClasses} border-warn/40 bg-page/60 text-sm text-warn`}>
          <p className="font-semibold">{coverageNotice.title}</p>
          <p>{coverageNotice.detail}</p>
        </div>
      )}
      {hint && (
        <p className="max-w-md rounded-sm bg-page/85 px-4 py-2 text-center text-soft">{hint}</p>
      )}
    </div>
  );
}
