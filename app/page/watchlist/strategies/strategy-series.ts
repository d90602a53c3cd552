import type { LiveBarsRequest } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { etToInstant } from '../../../shared/market-time';
import { liveBarLimit, mergeLiveBar } from '../bars/live-bars';
import type { BarSeries, StrategySeries, StrategySubscriptionPair } from '../types';

const emptySeries: StrategySeries = { bars: [], history: 'loading', error: null };

/** Returns the series of exactly these pairs, with the bars they already have. */
export function keepSeries(
  series: BarSeries,
  pairs: readonly StrategySubscriptionPair[],
): BarSeries {
  const kept: Record<string, Record<string, StrategySeries>> = {};
  for (const { symbol, barSize } of pairs) {
    (kept[symbol] ??= {})[barSize] = series[symbol]?.[barSize] ?? emptySeries;
  }
  return kept;
}

/** Ignores a series that is no longer kept. */
export function changeSeries(
  series: BarSeries,
  { symbol, barSize }: LiveBarsRequest,
  change: Partial<StrategySeries>,
): BarSeries {
  const known = series[symbol]?.[barSize];
  if (!known) return series;
  return { ...series, [symbol]: { ...series[symbol], [barSize]: { ...known, ...change } } };
}

interface LiveBars {
  live: readonly MarketBar[];
  /** The live bars at the time of the history request. */
  before?: readonly MarketBar[];
  /** The newest day of the history. */
  day: string;
  barSize: string;
}

/**
 * Appends live bars to a history that was requested before they arrived. Bars that changed since
 * the request also update the history, above all its last bar.
 */
export function joinHistory(
  history: MarketBar[],
  { live, before = [], day, barSize }: LiveBars,
): MarketBar[] {
  const known = new Set(before);
  const last = history.at(-1);
  const end = last ? Date.parse(last.date) : etToInstant(day)! - 1;
  return live
    .filter((bar) => !known.has(bar) || Date.parse(bar.date) > end)
    .reduce((bars, bar) => mergeLiveBar(bars, { bar }), history)
    .slice(-liveBarLimit(barSize));
}
