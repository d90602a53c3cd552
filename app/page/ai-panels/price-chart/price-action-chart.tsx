/*
 * Shows a symbol's price history as a card with a range, a chart type, a legend and a refresh
 * button. The chosen range and the extended-hours switch go to `usePriceBars`, whose bars feed
 * both the summary in the legend and the canvas. Hovering travels the other way: the canvas
 * reports the bar under the crosshair, and the legend shows it in place of the summary. Range and
 * chart type reset with the symbol, while the hours and volume switches keep their setting.
 */
import { ChartLine, Clock, RefreshCw } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import type { PriceChartType } from '../../foundation/charts';
import { formatSignedPercent } from '../../foundation/format';
import { priceChartRanges, priceChartTypes } from '../../foundation/stock-analysis';
import { Button, classNames, Spinner } from '../../foundation/ui';
import { PriceCanvas } from './price-canvas';
import { PriceLegend, summarizeBars } from './price-legend';
import { usePriceBars } from './use-price-bars';

interface PriceActionChartProps {
  /**
   * Null shows a prompt and disables the refresh button.
   */
  symbol: string | null;
  /** A key of `priceChartRanges`. Any other loads as 1D. */
  initialTimeframe?: string;
  /**
   * Also the accessible name of the section.
   */
  title?: string;
  /**
   * The day's change from the previous close, for the range 1D. Without it, the range's own change is
   * shown, from its first bar.
   */
  dayChangePercent?: number | null;
  /** Height of the chart area in pixels. */
  height?: number;
  /**
   * Reduces the padding and the title and drops the shadow. The chart's height stays as given.
   */
  compact?: boolean;
  className?: string;
}

/** State that resets to its default when the symbol or the default changes. */
function useChoice<Value>(symbol: string | null, defaultValue: Value) {
  // Remembers which symbol and default the value was chosen under, so a mismatch later marks it as
  // outdated.
  const fresh = { symbol, defaultValue, value: defaultValue };
  const [choice, setChoice] = useState(fresh);
  // Compared by identity, so the default must be a primitive or a stable reference. An object
  // created anew in each render would always look stale and make React render without end.
  const isStale = choice.symbol !== symbol || choice.defaultValue !== defaultValue;
  // Replaces the outdated choice during the render. Without this, returning to the earlier symbol
  // would bring its old choice back.
  if (isStale) setChoice(fresh);
  const choose = (value: Value) => setChoice({ ...fresh, value });
  // The default is returned in the stale pass as well, so the old symbol's choice is never used
  // with the new symbol.
  return [isStale ? defaultValue : choice.value, choose] as const;
}

/**
 * A button with a pressed state, used both for one-of-many choices and for the volume switch.
 */
function Choice(props: { isChosen: boolean; onChoose: () => void; children: ReactNode }) {
  return (
    <Button size="small" tone="quiet" aria-pressed={props.isChosen} onClick={props.onChoose}>
      <span dir="ltr">{props.children}</span>
    </Button>
  );
}

/** A self-contained card with a symbol's price history. Loads its own bars; no live updates. */
export function PriceActionChart({
  symbol,
  initialTimeframe = '1D',
  title = 'Price Action',
  dayChangePercent,
  height = 420,
  compact = false,
  className,
}: PriceActionChartProps) {
  const [rangeKey, setRangeKey] = useChoice(symbol, initialTimeframe);
  const [type, setType] = useChoice<PriceChartType>(symbol, 'mountain');
  const [extendedHours, setExtendedHours] = useState(true);
  const [showsVolume, setShowsVolume] = useState(true);
  // The canvas sets this to null when it removes its chart, so the legend doesn't keep a bar that
  // is no longer drawn. The setter's stable identity matters too, because the canvas rebuilds its
  // chart when `onHover` changes.
  const [hovered, setHovered] = useState<MarketBar | null>(null);

  // An unknown key loads the first range, but no range button looks pressed, since the buttons
  // compare with the key itself.
  const range = priceChartRanges.find(({ key }) => key === rangeKey) ?? priceChartRanges[0];
  // `isIntraday` describes the bars returned, not the chosen range, so daily bars that stay during
  // a switch keep their daily time axis.
  const { bars, isIntraday, isLoading, error, refresh } = usePriceBars(
    symbol,
    range,
    extendedHours,
  );
  // Each crosshair move renders the card again; the memo spares a pass over all the bars.
  const summary = useMemo(() => summarizeBars(bars), [bars]);
  // Null with fewer than two bars or without an opening price.
  const rangeChange = summary?.changePercent ?? null;
  // Only undefined falls back to the range's change. A null from the caller means that the day's
  // change is unknown, and then none is shown.
  const shownChange =
    range.key === '1D' && dayChangePercent !== undefined ? dayChangePercent : rangeChange;
  // During loading the bars can still belong to the previous range, whose change would be wrong
  // beside the newly pressed button.
  const changePercent = isLoading ? null : shownChange;

  // The order matters: an error comes before the bars, and the bars come before the loading text,
  // so a reload of the same symbol keeps its chart on screen.
  function renderBody() {
    if (!symbol) return 'Select a symbol to view price action.';
    if (error) return <span className="text-loss">{error}</span>;
    if (bars.length > 0) {
      // The colour follows the displayed change: a day's change of -1.2 draws a falling chart even
      // if the range gained 0.5. With no change known at all, it counts as not falling.
      const isFalling = (shownChange ?? rangeChange ?? 0) < 0;
      return (
        <PriceCanvas
          bars={bars}
          type={type}
          isIntraday={isIntraday}
          showsVolume={showsVolume}
          isFalling={isFalling}
          onHover={setHovered}
        />
      );
    }
    // Reached only without bars, so a finished load that found nothing differs from one still
    // running.
    return isLoading ? (
      <span className="flex items-center gap-2">
        <Spinner /> Loading chart data…
      </span>
    ) : (
      'No data available for this timeframe.'
    );
  }

  // The direction is fixed left to right, even inside a right-to-left page. The hours button names
  // the current mode, not the one that a click would switch to.
  return (
    <section
      dir="ltr"
      aria-label={title}
      className={classNames(
        '@container flex min-w-0 flex-col gap-2 rounded-md border border-line bg-card',
        compact ? 'p-2.5' : 'p-4 shadow-card',
        className,
      )}
    >
      <header className="flex items-center gap-2">
        <ChartLine size={15} aria-hidden className="shrink-0 text-muted" />
        <h3 className={classNames('truncate font-semibold', compact ? 'text-base' : 'text-lg')}>
          {title}
        </h3>
        {changePercent !== null && (
          <span className={classNames('figure', changePercent >= 0 ? 'text-gain' : 'text-loss')}>
            {formatSignedPercent(changePercent)}
          </span>
        )}
        <Button
          size="small"
          tone="quiet"
          icon={<RefreshCw size={13} className={classNames(isLoading && 'animate-spin')} />}
          disabled={!symbol || isLoading}
          onClick={refresh}
          className="ms-auto"
        >
          Refresh
        </Button>
      </header>
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <div className="flex flex-wrap">
          {priceChartRanges.map(({ key }) => (
            <Choice key={key} isChosen={key === rangeKey} onChoose={() => setRangeKey(key)}>
              {key}
            </Choice>
          ))}
        </div>
        <div className="flex border-line @xl:border-x @xl:px-2">
          {priceChartTypes.map(({ key, label }) => (
            <Choice key={key} isChosen={key === type} onChoose={() => setType(key)}>
              {label}
            </Choice>
          ))}
        </div>
        <div className="flex">
          <Button
            size="small"
            tone="quiet"
            icon={<Clock size={12} />}
            onClick={() => setExtendedHours(!extendedHours)}
          >
            {extendedHours ? 'Extended' : 'RTH Only'}
          </Button>
          <Choice isChosen={showsVolume} onChoose={() => setShowsVolume(!showsVolume)}>
            Vol
          </Choice>
        </div>
      </div>
      <PriceLegend hovered={hovered} summary={summary} showsVolume={showsVolume} />
      <div style={{ height }} className="flex items-center justify-center text-center text-muted">
        {renderBody()}
      </div>
    </section>
  );
}
