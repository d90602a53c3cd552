import type { StrategyContext } from '../../shared/strategy-context';
import { toMilliseconds } from '../../shared/value-readers';

/** If the last price is older, no order is sent without approval. */
export const STALE_AFTER_SECONDS = 180;

/**
 * Returns the age of the last price, or null if unknown. `now` is in milliseconds since 1970. After
 * the clock was set back, a price lies in the future: the further, the less it counts as new.
 */
export function readPriceAgeSeconds({ realtime }: StrategyContext, now: number): number | null {
  const updated = toMilliseconds(realtime.updatedAt);
  return updated === null ? null : Math.round(Math.abs(now - updated) / 1000);
}

export function isPriceCurrent(context: StrategyContext, now: number): boolean {
  const age = readPriceAgeSeconds(context, now) ?? 0;
  return context.realtime.isStreaming && age <= STALE_AFTER_SECONDS;
}
