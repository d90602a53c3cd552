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
import { readSignalReference } from '../../shared/python-strategy-signals';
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

const isOfSignal = ({ orderRef }: Pick<BrokerOrder, 'orderRef'>) =>
  readSignalReference(orderRef).signalId !== undefined;

/**
 * Counts the shares that were sold since an exit was placed: those that may have been its own, and those of
 * Python strategies, which sell no shares but their own.
 */
export function countSold(order: BrokerOrder, fills: readonly BrokerExecution[]) {
  const placedAt = toMilliseconds(order.orderTime) ?? 0;
  const sales = fills
    .filter(({ symbol, action }) => isSameSymbol(symbol, order.symbol) && action === order.action)
    .filter(({ execTime }) => toMilliseconds(execTime)! >= placedAt);
  const sum = (some: readonly BrokerExecution[]) =>
    some.reduce((total, { quantity }) => total + quantity, 0);
  return {
    own: sum(sales.filter((fill) => isOfSignal(order) || !isOfSignal(fill))),
    ofSignals: sum(sales.filter(isOfSignal)),
  };
}

/**
 * Tells why an exit is too large, as far as the fills since it last fitted do: its shares were sold, or a
 * Python strategy is short beside them and only hides them.
 */
export function explainLeftover(
  { order, quantity }: { order: KnownOrder; quantity: number },
  fills: readonly BrokerExecution[],
): 'sold' | 'hidden' | 'unknown' {
  const gone = Math.min(order.remaining, order.remaining + order.filled - quantity);
  const { own, ofSignals } = countSold(order, fills);
  if (Math.ceil(own - (order.outlived ?? 0)) >= gone) return 'sold';
  return Math.ceil(ofSignals) >= gone ? 'hidden' : 'unknown';
}

/** What others hold in the opposite direction hides the shares of a Python strategy. */
const isHidden = (order: BrokerOrder, holdings: Holdings) =>
  isOfSignal(order) &&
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
    const { legsAwaitWholeEntry } = brokerTraits[account.account.broker];
    const { owned, exits } = coverOf(account, symbol, sideOf({ action }));
    const leftovers = exits.filter((order: KnownOrder) => {
      const { closes = 0, totalQuantity, filled } = order;
      const wasMeant = closes >= (isLeg(order) ? 1 : totalQuantity) && closes > owned + filled;
      const isInactive = legsAwaitWholeEntry && findEntry(order, account.openOrders);
      return wasMeant && !isInactive && !isHidden(order, account);
    });
    return shrinkExits(owned, sortByProtection(leftovers));
  });
