import type { MarketBar } from '../../../shared/market-bars';
import { liveBarLimit } from '../bars/live-bars';
import type { BarSeries, StrategySubscriptionPair } from '../types';

/** The series of exactly these pairs, with the bars that are there already. */
export function keepSeries(
  series: BarSeries,
  pairs: readonly StrategySubscriptionPair[],
): BarSeries {
  const kept: Record<string, Record<string, MarketBar[]>> = {};
  for (const { symbol, barSize } of pairs) {
    (kept[symbol] ??= {})[barSize] = series[symbol]?.[barSize] ?? [];
  }
  return kept;
}

/** Lets live bars follow a history that was under way when they came. */
export function joinHistory(
  history: readonly MarketBar[],
  live: readonly MarketBar[],
  barSize: string,
): MarketBar[] {
  const end = Date.parse(history.at(-1)?.date ?? '');
  const newer = live.filter(({ date }) => !(Date.parse(date) <= end));
  return [...history, ...newer].slice(-liveBarLimit(barSize));
}
