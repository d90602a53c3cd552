import type { MarketBar } from './market-bars';
import { etDateOf } from './market-time';

/**
 * The price from which a crypto pair's change counts, as it has no close: that of midnight in New
 * York. Sources report changes since 24 hours ago. Null without intraday bars.
 */
export function pairDayStart(bars: readonly MarketBar[]): number | null {
  const lastDay = etDateOf(bars.at(-1)?.date);
  return bars.find(({ date }) => etDateOf(date) === lastDay)?.open ?? null;
}
