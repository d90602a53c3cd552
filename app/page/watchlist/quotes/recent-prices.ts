import type { PriceSample } from '../desk/desk';

/** As long as predictions may ask back for what the price did. */
const KEPT_MS = 360_000;
/** A price is compared with one that is at least this much older. */
const MOVE_MS = 2_000;

/**
 * Keeps a price, and answers how far it is from the one before: null when there is none of the last
 * minutes, or the price has no time.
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
