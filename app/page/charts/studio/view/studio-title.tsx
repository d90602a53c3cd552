/*
 * Builds the heading: the symbol, a badge for the mode, and a line that describes the data. Once
 * something is loaded, that line follows the loaded chart and not the controls, which may have
 * changed since. In live mode the state of the feed sets the tone of the badge and both dots, and
 * its text ends the line.
 */
import { ChartCandlestick, Clock } from 'lucide-react';
import { formatEtTimestamp } from '../../../../shared/market-time';
import { Badge, StatusDot, type Tone } from '../../../foundation/ui';
import type { LoadedChartInfo, StudioState } from '../types';

/**
 * A mode without an entry here is described as live data.
 */
const dataKinds: Partial<Record<LoadedChartInfo['mode'], string>> = {
  test: 'Simulated data',
  historical: 'Historical data',
};

const chartNames = { candle: 'candlestick', mountain: 'mountain', line: 'line' };

/**
 * Before a load this reads, for example, "Regular trading hours candlestick chart"; streaming
 * leaves the hours out. After one it reads "1 min · Historical data · RTH only", taken from
 * loadedInfo alone.
 */
function describeData({ loadedInfo, mode, rthOnly, chartType }: StudioState): string {
  if (!loadedInfo) {
    const hours = rthOnly ? 'Regular trading hours' : 'Extended trading hours';
    return `${mode === 'realtime' ? 'Streaming' : hours} ${chartNames[chartType]} chart`;
  }
  const kind = dataKinds[loadedInfo.mode] ?? 'Live data';
  return `${loadedInfo.barSize} · ${kind}${loadedInfo.rthOnly ? ' · RTH only' : ''}`;
}

/**
 * There is no default case, so under strict type checking a new status fails to compile until it
 * gets a tone and a text here.
 */
function describeFeed({ liveStatus, liveConfig, lastLiveUpdate }: StudioState): [Tone, string] {
  switch (liveStatus) {
    case 'idle':
      return ['closed', `Live mode idle · press ${liveConfig ? 'Reconnect Live' : 'Start Live'}`];
    case 'connecting':
      return ['warn', 'Connecting to market data…'];
    case 'error':
      return ['loss', 'Live feed lost · press Reconnect Live'];
    case 'streaming': {
      // An empty result means no update has arrived yet, which is worded as waiting.
      const updated = formatEtTimestamp(lastLiveUpdate);
      return ['gain', updated ? `Live · Updated ${updated}` : 'Live · Waiting for first update'];
    }
  }
}

export function StudioTitle({ state }: { state: StudioState }) {
  const isLive = state.mode === 'realtime';
  // Computed in both modes, but shown only when live.
  const [feedTone, feedText] = describeFeed(state);
  // Shows the loaded symbol, not the one being typed.
  const symbol = state.loadedInfo?.symbol ?? state.symbol;
  return (
    <div className="flex items-center gap-3">
      <span className="grid size-9 shrink-0 place-items-center rounded-sm bg-accent/12 text-accent">
        <ChartCandlestick size={18} />
      </span>
      <div>
        <div className="flex items-center gap-2">
          <h1 className="text-lg font-semibold">Chart</h1>
          {symbol && <Badge>{symbol}</Badge>}
          <Badge tone={isLive ? feedTone : 'info'}>
            <span className="flex items-center gap-2">
              {isLive && <StatusDot tone={feedTone} live />}
              {isLive ? 'Live' : 'Historical'}
            </span>
          </Badge>
        </div>
        <p className="flex flex-wrap items-center gap-x-2 text-sm text-muted tabular-nums">
          {state.loadedInfo && <Clock size={12} />}
          <span>{describeData(state)}</span>
          {isLive && (
            <>
              · <StatusDot tone={feedTone} /> <span>{feedText}</span>
            </>
          )}
        </p>
      </div>
    </div>
  );
}
