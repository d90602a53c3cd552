/** Finds the exits that could trade more shares than are left to close. */
import type { BrokerOrder } from '../../shared/broker-records';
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
import { readSignalReference } from '../../shared/python-strategy-signals';
import { canonicalSymbol } from '../../shared/symbols';
import type { KnownOrder, ProtectedAccount } from './records';

/**
 * Returns how many shares an order was there to close. A bracket's leg protects also those that come later,
 * and a stop-loss those that nothing else protects; any other order may have been placed to open a position.
 */
export function countMeantFor(order: BrokerOrder, before: KnownOrder | undefined, now: Holdings) {
  const cover = coverOf(now, order.symbol, sideOf(order));
  const held = cover.held + order.filled;
  // A larger one was placed for other shares, too.
  const isUnchanged = before && before.totalQuantity === order.totalQuantity;
  const earlier = (isUnchanged ? before.closes : undefined) ?? held;
  if (isLeg(order)) return Math.max(earlier, cover.owned + order.filled);
  return isStopOrder(order) ? Math.max(earlier, countFor(order, cover) + order.filled) : earlier;
}

/** What others hold in the opposite direction hides the shares of a Python strategy. */
const isHidden = (order: BrokerOrder, holdings: Holdings) =>
  readSignalReference(order.orderRef).signalId !== undefined &&
  coverOf(holdings, order.symbol, order.action === 'SELL' ? 'buy' : 'sell').held > 0;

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
 */
export const findLeftovers = (account: ProtectedAccount): Reduction[] =>
  listClosings(account).flatMap(({ symbol, action }) => {
    const { owned, exits } = coverOf(account, symbol, sideOf({ action }));
    const leftovers = exits.filter((order: KnownOrder) => {
      const { closes = 0, totalQuantity, filled } = order;
      const wasMeant = closes >= (isLeg(order) ? 1 : totalQuantity) && closes > owned + filled;
      // The legs of an entry that still fills can't be reduced.
      return wasMeant && !findEntry(order, account.openOrders) && !isHidden(order, account);
    });
    return shrinkExits(owned, sortByProtection(leftovers));
  });
