import type { Check } from '.';
import { listPrices } from './moments';

/** No entry is sent once the market has passed its stop-loss, which would sell at once. */
export const checkStops: Check = (evidence) =>
  evidence.orders.flatMap(({ id, side, entryId, stopPrice }) => {
    const entry = evidence.orders.find((order) => entryId !== null && order.id === entryId);
    const isAtMarket = entry?.stopPrice === null && entry.limitPrice === null;
    const isMoved = evidence.computer.person.edits.some(({ orderId }) => orderId === id);
    if (!isAtMarket || stopPrice === null || isMoved) return [];
    const isPassed = (price: number) => (side === 'sell' ? stopPrice >= price : stopPrice <= price);
    return listPrices(evidence, entry.symbol, entry.placedAt).every(isPassed)
      ? [`${entry.orderRef} was sent with its stop-loss at ${stopPrice}, which had been passed.`]
      : [];
  });
