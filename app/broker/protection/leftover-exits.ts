/** Finds the exits that could trade more shares than are left to close. */
import type { BrokerExecution, BrokerOrder } from '../../shared/broker-records';
import { brokerTraits } from '../../shared/broker-traits';
import {
  countFor,
  countShares,
  coverOf,
  findEntry,
  isLeg,
  isStopOrder,
  shrinkExits,
  sideOf,
  sortByProtection,
  type Holdings,
  type Reduction,
} from '../../shared/exit-cover';
import { isOfStrategy } from '../../shared/strategy-order-rules';
import { canonicalSymbol, isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';
import type { KnownOrder, ProtectedAccount } from './records';

/**
 * Returns how many shares an order was there to close. A bracket's leg protects also those that come later,
 * and a stop-loss those that nothing else protects; any other order may have been placed to open a position.
 */
export function countMeantFor(order: BrokerOrder, before: KnownOrder | undefined, now: Holdings) {
  const cover = coverOf(now, order.symbol, sideOf(order));
  const held = cover.held + order.filled;
  const earlier = before?.closes ?? held;
  const arriving = (cover.owned > 0 && findEntry(order, now.openOrders)?.remaining) || 0;
  if (isLeg(order)) return Math.max(earlier, cover.owned + arriving + order.filled);
  return isStopOrder(order) ? Math.max(earlier, countFor(order, cover) + order.filled) : earlier;
}

/** Counts the shares that were sold since an exit was placed. */
export const countSold = (order: BrokerOrder, fills: readonly BrokerExecution[]): number =>
  fills
    .filter(({ symbol, action }) => isSameSymbol(symbol, order.symbol) && action === order.action)
    .filter(({ execTime }) => toMilliseconds(execTime)! >= (toMilliseconds(order.orderTime) ?? 0))
    .reduce((sum, { quantity }) => sum + quantity, 0);

/** Whether the fills since an exit last fitted tell why it is too large now. */
export function isExplained(
  { order, quantity }: { order: KnownOrder; quantity: number },
  fills: readonly BrokerExecution[],
): boolean {
  const gone = Math.min(order.remaining, order.remaining + order.filled - quantity);
  return Math.ceil(countSold(order, fills) - (order.outlived ?? 0)) >= gone;
}

/** Names a position by the orders that close it. */
export type Closing = Pick<BrokerOrder, 'symbol' | 'action'>;

/** Returns the last one for each position. */
export const onePerPosition = <One extends Closing>(orders: readonly One[]): One[] => [
  ...new Map(orders.map((one) => [`${canonicalSymbol(one.symbol)} ${one.action}`, one])).values(),
];

/** The app doesn't trade other instruments. */
const listClosings = ({ openOrders }: ProtectedAccount) =>
  onePerPosition(openOrders.filter(({ instrument }) => !instrument));

/** Whether exits could close more than is held, if several of them fill. An order that opens shares can't. */
export const hasCrowdedExits = (account: ProtectedAccount): boolean =>
  listClosings(account).some((order) => {
    const { held, exits } = coverOf(account, order.symbol, sideOf(order));
    const mayClose = (one: KnownOrder) => isLeg(one) || isStopOrder(one) || one.closes !== 0;
    return countShares(exits.filter(mayClose)) > held;
  });

/**
 * Returns the exits that have become too large since something else has closed a part of their shares.
 * With `areUnclearToo`, also those that were too large from the beginning: nobody knows whether that is meant.
 */
export const findLeftovers = (account: ProtectedAccount, areUnclearToo = false): Reduction[] =>
  listClosings(account).flatMap(({ symbol, action }) => {
    const { legsAwaitWholeEntry } = brokerTraits[account.account.broker];
    const { owned, exits } = coverOf(account, symbol, sideOf({ action }));
    const leftovers = exits.filter((order: KnownOrder) => {
      const { closes = 0, totalQuantity, filled } = order;
      const wasMeant = closes >= (isLeg(order) ? 1 : totalQuantity) && closes > owned + filled;
      // What a stop order has opened, it wasn't there to close.
      const isUnclear = closes > filled && isStopOrder(order) && !isOfStrategy(order);
      const isInactive = legsAwaitWholeEntry && findEntry(order, account.openOrders);
      return (wasMeant || (areUnclearToo && isUnclear)) && !isInactive;
    });
    return shrinkExits(owned, sortByProtection(leftovers));
  });
