import type { MarketBar } from '../../../shared/market-bars';
import { mergeLiveBar } from './live-bars';

const figures = ['open', 'high', 'low', 'close', 'volume'] as const;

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
 * Replaces completed live bars with fetched ones. A stream lacks the trades before it began and
 * during its outages, and the prices between two quotes, whose volume may end up in the next bar.
 * Returns the same list if nothing changes.
 */
export function correctBars(bars: MarketBar[], fetched: readonly MarketBar[]): MarketBar[] {
  const newest = fetched.at(-1);
  return fetched.reduce((corrected, bar) => {
    const time = Date.parse(bar.date);
    const index = corrected.findLastIndex(({ date }) => Date.parse(date) === time);
    const live = corrected[index];
    if (!live) return mergeLiveBar(corrected, { bar });
    const changed = bar === newest ? correctCurrent(live, bar) : { ...live, ...bar };
    return figures.every((figure) => changed[figure] === live[figure])
      ? corrected
      : corrected.with(index, changed);
  }, bars);
}
