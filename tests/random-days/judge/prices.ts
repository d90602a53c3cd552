/** Where an order and the exits of its bracket belong. */
import type { PlacedOrder } from '../brokers/broker';
import type { Computer } from '../day/computer';
import type { Click } from '../people/person';

/** Prices are in cents, and computed from prices in cents. */
const TOLERANCE = 0.015;

/** How far beyond its trigger the limit of a stop-loss lies. */
export const roomOf = (trigger: number) => Math.max(0.05, trigger * 0.005);

/** The trigger and the limit; null for what the order doesn't have. */
export type Prices = Pick<PlacedOrder, 'stopPrice' | 'limitPrice'>;

/** The price by which people know an order; null for one at market. */
export const ownPriceOf = ({ stopPrice, limitPrice }: Prices) => stopPrice ?? limitPrice;

/** Returns the function that tells whether a price is beyond the order's limit, at which it can't fill. */
export const isBeyond =
  ({ side, limitPrice }: PlacedOrder) =>
  (price: number) =>
    limitPrice !== null && (side === 'sell' ? price < limitPrice : price > limitPrice);

export const describePrices = ({ stopPrice, limitPrice }: Prices) =>
  [stopPrice, limitPrice].filter((price) => price !== null).join('/') || 'the market';

export const isNear = (price: number | null, expected: number | null) =>
  price === expected ||
  (price !== null && expected !== null && Math.abs(price - expected) < TOLERANCE);

/** Whether a signal's exit, sent as a stop order, has moved the stop-loss that the shares have. */
export const movesStop = (click: Click, { symbol, stopPrice }: PlacedOrder) =>
  click.isSignalExit &&
  click.orderType === 'stop' &&
  click.symbol === symbol &&
  isNear(stopPrice, click.price);

/** Whether the person has moved an order to its price, or a strategy or its signal the stop-loss of its shares. */
export function isMoved(order: PlacedOrder, { person, runs }: Computer): boolean {
  const { id, symbol, stopPrice } = order;
  return (
    person.edits.some(({ orderId, price }) => orderId === id && isNear(ownPriceOf(order), price)) ||
    person.clicks.some((click) => movesStop(click, order)) ||
    runs.some(
      ({ ask, ...run }) =>
        ask?.action === 'protect' &&
        run.symbol === symbol &&
        isNear(stopPrice, ask.order.stopPrice!),
    )
  );
}

/** Whether an order has these prices, or was moved since. */
export const isAt = (order: PlacedOrder, prices: Prices, computer: Computer): boolean =>
  (isNear(order.stopPrice, prices.stopPrice) && isNear(order.limitPrice, prices.limitPrice)) ||
  isMoved(order, computer);

/** Null stands for an exit that the bracket doesn't have. */
export function areAt(
  exits: readonly PlacedOrder[],
  { stop, target }: Record<'stop' | 'target', number | null>,
  computer: Computer,
): boolean {
  const isStop = ({ stopPrice }: PlacedOrder) => stopPrice !== null;
  const room = stop && roomOf(stop) * (exits[0]?.side === 'buy' ? -1 : 1);
  const pairs = [
    [exits.find(isStop), stop && { stopPrice: stop, limitPrice: stop - room! }],
    [exits.find((exit) => !isStop(exit)), target && { stopPrice: null, limitPrice: target }],
  ] as const;
  return pairs.every(([exit, prices]) =>
    exit && prices ? isAt(exit, prices, computer) : !exit && !prices,
  );
}
