import { codedText } from '../shared/coded-texts';
import { InvalidInputError } from '../shared/errors';
import type { MarketPriceEvent } from '../shared/live-bars';
import type { ManualOrderPayload } from '../shared/manual-orders';
import { isStopLossPassed } from '../shared/passed-stops';
import { isRecent } from '../shared/recency';
import { canonicalSymbol } from '../shared/symbols';

/** Then the sender's own price is the newer one, if there is one. */
const MAX_AGE_MS = 60_000;
/** A price of yesterday may be from before a split. */
const MAX_ONLY_AGE_MS = 60 * 60_000;

/** Remembers the newest price of each symbol that streams. */
export function createLatestPrices() {
  const prices = new Map<string, { price: number; at: number }>();

  /** Returns the newest price: of the stream, or that of an order's sender. */
  function find(symbol: string, sent: number | null, now: number): number | null {
    const latest = prices.get(canonicalSymbol(symbol));
    const maxAgeMs = sent === null ? MAX_ONLY_AGE_MS : MAX_AGE_MS;
    return latest && isRecent(latest.at, maxAgeMs, now) ? latest.price : sent;
  }

  return {
    find,

    /** Dates it by its trade, since one from before a sleep may arrive after it. */
    take({ symbol, price, timestamp, dataDelay }: MarketPriceEvent, now: number): void {
      const at = Math.min(now, Date.parse(timestamp) + dataDelay * 1000);
      prices.set(canonicalSymbol(symbol), { price, at });
    },

    /**
     * Throws if the market has passed the order's stop-loss. The sender may have seen the price long ago:
     * the user may approve a strategy's order much later.
     */
    assertStopHolds(order: ManualOrderPayload, now: number): void {
      const { symbol, stopLossTriggerPrice: stop } = order;
      const price = find(symbol, order.referencePrice, now);
      if (stop === null || !isStopLossPassed(order, stop, price)) return;
      const values = { symbol, stop, price: price ?? order.limitPrice ?? stop };
      throw new InvalidInputError(codedText('STOP_LOSS_PASSED', values), { outcome: 'refused' });
    },
  };
}
