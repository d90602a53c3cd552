import { TICK_MS } from '../market/market';
import type { Check, Evidence } from '.';

/** A price must have reached the server, and an order must have been sent. */
const NEWS_MS = 2 * TICK_MS;

/** No entry is sent once the market has passed its stop-loss, which would sell at once. */
export const checkStops: Check = (evidence) =>
  evidence.orders.flatMap(({ id, side, entryId, stopPrice }) => {
    const entry = evidence.orders.find((order) => entryId !== null && order.id === entryId);
    const isAtMarket = entry?.stopPrice === null && entry.limitPrice === null;
    const isMoved = evidence.computer.person.clicks.some(({ editedId }) => editedId === id);
    if (!isAtMarket || stopPrice === null || isMoved) return [];
    const prices = listKnownPrices(evidence, entry.symbol, entry.placedAt);
    const isPassed = (price: number) => (side === 'sell' ? stopPrice >= price : stopPrice <= price);
    return prices.length > 0 && prices.every(isPassed)
      ? [`${entry.orderRef} was sent with its stop-loss at ${stopPrice}, which had been passed.`]
      : [];
  });

/** The prices of which the server must have known one. Empty if it may have known none. */
function listKnownPrices(
  { market, clock, computer }: Evidence,
  symbol: string,
  time: number,
): number[] {
  const times = [time - NEWS_MS, time - TICK_MS, time];
  const isHeard =
    times.every((at) => market.isTrading(symbol, at) && !market.findFeedFault(at)) &&
    clock.countAwakeMs(times[0]!, time) === NEWS_MS &&
    !computer.breaks.some((at) => Math.abs(at - time) < 3 * NEWS_MS);
  return isHeard ? times.map((at) => market.latestPrice(symbol, at)) : [];
}
