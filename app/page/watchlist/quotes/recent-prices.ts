import type { PriceSample } from '../desk/desk';

/** As far back as predictions need prices. */
const KEPT_MS = 360_000;
/** A price is compared with one that is at least this much older. */
const MOVE_MS = 2_000;

/**
 * Records a price and returns its change from an earlier one. Null if there is none in the last
 * minutes, or the timestamp is invalid.
 */
export function recordPrice(
  recentPrices: Map<string, PriceSample[]>,
  symbol: string,
  { timestamp, price }: PriceSample,
): number | null {
  if (Number.isNaN(timestamp)) return null;
  const samples = recentPrices.get(symbol) ?? [];
  const firstKept = samples.findIndex((sample) => sample.timestamp >= timestamp - KEPT_MS);
  samples.splice(0, firstKept < 0 ? samples.length : firstKept);
  const before = samples.findLast((sample) => sample.timestamp <= timestamp - MOVE_MS);
  samples.push({ timestamp, price });
  recentPrices.set(symbol, samples);
  return before ? price - before.price : null;
}
