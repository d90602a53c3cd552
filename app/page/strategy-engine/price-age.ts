import type { StrategyContext } from '../../shared/strategy-context';
import { toMilliseconds } from '../../shared/value-readers';

/** If the last price is older, no order is sent without approval. */
export const STALE_AFTER_SECONDS = 180;

/** Enough to doubt a price, or the computer's clock. */
export const OLD_AFTER_SECONDS = 45;

/** An entry is for the price of its match. One that can't be sent so soon isn't sent. */
export const MAX_ENTRY_DELAY_MS = OLD_AFTER_SECONDS * 1000;

/**
 * Returns the age of the last price, or null if unknown. `now` is in milliseconds since 1970. Prices
 * have the exchange's time: one from the future is new, and the computer's clock is slow.
 */
export function readPriceAgeSeconds({ realtime }: StrategyContext, now: number): number | null {
  const updated = toMilliseconds(realtime.updatedAt);
  return updated === null ? null : Math.max(0, Math.round((now - updated) / 1000));
}

export function isPriceCurrent(context: StrategyContext): boolean {
  const age = readPriceAgeSeconds(context, Date.parse(context.runtime.generatedAt)) ?? 0;
  return context.realtime.isStreaming && age <= STALE_AFTER_SECONDS;
}
