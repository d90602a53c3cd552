import type { Check } from '.';
import { listPrices } from './moments';

/** From an entry to the exits of its bracket. */
const MAX_WAY_MS = 500;

/**
 * A stop-loss outlasts the night, and no entry is sent once the market has passed its stop-loss, which would
 * sell at once.
 */
export const checkStops: Check = (evidence) =>
  evidence.orders.flatMap(({ id, side, entryId, stopPrice, placedAt, endsWithDay }) => {
    if (endsWithDay && entryId !== null && stopPrice !== null)
      return [`The stop-loss ${id} ends with its day, and leaves its shares without one.`];
    const entry = evidence.orders.find((order) => entryId !== null && order.id === entryId);
    const isAtMarket = entry?.stopPrice === null && entry.limitPrice === null;
    // A changed order has the same id, or a new one that came later.
    const isMoved =
      evidence.computer.person.edits.some(({ orderId }) => orderId === id) ||
      (entry && placedAt > entry.placedAt + MAX_WAY_MS);
    if (!isAtMarket || stopPrice === null || isMoved) return [];
    const isPassed = (price: number) => (side === 'sell' ? stopPrice >= price : stopPrice <= price);
    // Before a share's first trade of the day, its price is as old as the last window that saw it trade.
    const isTrading = evidence.market.isTrading(entry.symbol, entry.placedAt);
    const since = isTrading ? undefined : evidence.startTime;
    return listPrices(evidence, entry.symbol, entry.placedAt, since).every(isPassed)
      ? [`${entry.orderRef} was sent with its stop-loss at ${stopPrice}, which had been passed.`]
      : [];
  });
