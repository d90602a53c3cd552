import type { MarketBar } from '../../../shared/market-bars';
import { etTimeOf } from '../../../shared/market-time';
import { toEpochSeconds } from '../../../shared/value-readers';
import { formatEtDate } from '../../foundation/format';
import type { ComparisonState } from '../desk/states';
import type { ChartHoverData } from '../types';

const percentSince = (base: number | null | undefined, price: number) =>
  base && base > 0 ? ((price - base) / base) * 100 : null;

const findBar = (bars: readonly MarketBar[], time: number) =>
  bars.findLast(({ date }) => toEpochSeconds(date) === time);

interface HoverSources {
  bars: readonly MarketBar[];
  /** The day before's close. Without it, a bar's change is measured from its own open. */
  previousClose: number | null;
  comparison: Pick<ComparisonState, 'bars' | 'previousClose'>;
}

/** Returns the figures of the bar at a time in seconds since 1970; null if there is none. */
export function describeHover(
  time: number | null,
  { bars, previousClose, comparison }: HoverSources,
): ChartHoverData | null {
  const bar = time === null ? undefined : findBar(bars, time);
  if (time === null || !bar) return null;
  const { date, open, high, low, close, volume } = bar;
  const comparisonPrice = findBar(comparison.bars, time)?.close ?? null;
  return {
    date: formatEtDate(Date.parse(date)),
    time: etTimeOf(date)!,
    open,
    high,
    low,
    close,
    volume,
    changePercent: percentSince(previousClose, close) ?? percentSince(open, close),
    comparisonPrice,
    comparisonValuePct:
      comparisonPrice === null
        ? null
        : // A pair has no close: its day begins where the last one ended.
          percentSince(comparison.previousClose ?? comparison.bars[0]?.open, comparisonPrice),
  };
}
