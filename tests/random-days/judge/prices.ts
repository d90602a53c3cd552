/** Where an order and the exits of its bracket belong. */
import type { PlacedOrder } from '../brokers/broker';
import type { Person } from '../people/person';

/** Prices are in cents, and computed from prices in cents. */
const TOLERANCE = 0.015;

/** How far beyond its trigger the limit of a stop-loss lies. */
export const roomOf = (trigger: number) => Math.max(0.05, trigger * 0.005);

/** The trigger and the limit; null for what the order doesn't have. */
export type Prices = Pick<PlacedOrder, 'stopPrice' | 'limitPrice'>;

/** The price by which people know an order; null for one at market. */
export const ownPriceOf = ({ stopPrice, limitPrice }: Prices) => stopPrice ?? limitPrice;

export const describePrices = ({ stopPrice, limitPrice }: Prices) =>
  [stopPrice, limitPrice].filter((price) => price !== null).join('/') || 'the market';

const isNear = (price: number | null, expected: number | null) =>
  price === expected ||
  (price !== null && expected !== null && Math.abs(price - expected) < TOLERANCE);

/** Whether an order has these prices, or the one to which the person has moved it. */
export function isAt(order: PlacedOrder, prices: Prices, { edits }: Person): boolean {
  const own = ownPriceOf(order);
  return (
    (isNear(order.stopPrice, prices.stopPrice) && isNear(order.limitPrice, prices.limitPrice)) ||
    edits.some(({ orderId, price }) => orderId === order.id && isNear(own, price))
  );
}

/** Null stands for an exit that the bracket doesn't have. */
export function areAt(
  exits: readonly PlacedOrder[],
  { stop, target }: Record<'stop' | 'target', number | null>,
  person: Person,
): boolean {
  const isStop = ({ stopPrice }: PlacedOrder) => stopPrice !== null;
  const room = stop && roomOf(stop) * (exits[0]?.side === 'buy' ? -1 : 1);
  const pairs = [
    [exits.find(isStop), stop && { stopPrice: stop, limitPrice: stop - room! }],
    [exits.find((exit) => !isStop(exit)), target && { stopPrice: null, limitPrice: target }],
  ] as const;
  return pairs.every(([exit, prices]) =>
    exit && prices ? isAt(exit, prices, person) : !exit && !prices,
  );
}
