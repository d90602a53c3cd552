import type { MarketBar } from '../../../shared/market-bars';
import { mergeLiveBar } from './live-bars';

const figures = ['open', 'high', 'low', 'close', 'volume'] as const;

/** A completed bar is the provider's, unless that still lacks trades: then only its volume counts. */
function correctCompleted(live: MarketBar, fetched: MarketBar): MarketBar {
  return fetched.volume < live.volume
    ? { ...live, volume: fetched.volume }
    : { ...live, ...fetched, date: live.date };
}

/** The last fetched bar may lag behind the live one, so it can only add to it. */
function correctCurrent(live: MarketBar, fetched: MarketBar): MarketBar {
  return {
    ...live,
    high: Math.max(live.high, fetched.high),
    low: Math.min(live.low, fetched.low),
    volume: Math.max(live.volume, fetched.volume),
  };
}

/**
 * Corrects live bars with fetched ones. Live bars lack the trades before the stream began and during
 * its outages, and prices between two quotes. Returns the same list if nothing changes.
 */
export function correctBars(bars: MarketBar[], fetched: readonly MarketBar[]): MarketBar[] {
  const newest = fetched.at(-1);
  return fetched.reduce((corrected, bar) => {
    const time = Date.parse(bar.date);
    const index = corrected.findLastIndex(({ date }) => Date.parse(date) === time);
    const live = corrected[index];
    if (!live) return mergeLiveBar(corrected, { bar });
    const changed = bar === newest ? correctCurrent(live, bar) : correctCompleted(live, bar);
    return figures.every((figure) => changed[figure] === live[figure])
      ? corrected
      : corrected.with(index, changed);
  }, bars);
}
