/** Finds the exits that could trade more shares than are left to close. */
import type { BrokerExecution, BrokerOrder } from '../../shared/broker-records';
import {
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

type SentExits = Pick<ProtectedAccount, 'exits'>;

/** Returns how many shares an order was sent to close; 0 for a bracket's leg. Null if it may open a position. */
function countSentFor(order: BrokerOrder, { exits = [] }: SentExits): number | null {
  const sent = exits.find(({ orderRef }) => orderRef === order.orderRef)?.quantity ?? 0;
  return isLeg(order) || order.totalQuantity <= sent ? sent : null;
}

/**
 * Returns how many shares an order has been there to close. An exit is also for those that its entry has
 * still to open. Any other order has only stood beside the shares that the account shows.
 */
export function countMeantFor(order: BrokerOrder, now: Holdings & SentExits, before?: number) {
  const { held, owned } = coverOf(now, order.symbol, sideOf(order));
  const earlier = before ?? held + order.filled;
  const arriving = (owned > 0 && findEntry(order, now.openOrders)?.remaining) || 0;
  const sentFor = countSentFor(order, now);
  if (sentFor !== null) return Math.max(earlier, sentFor, owned + arriving + order.filled);
  return isStopOrder(order) ? Math.max(earlier, held + order.filled) : earlier;
}

/** Counts the shares that were sold since an exit was placed. */
export const countSold = (order: BrokerOrder, fills: readonly BrokerExecution[]): number =>
  fills
    .filter(({ symbol, action }) => isSameSymbol(symbol, order.symbol) && action === order.action)
    .filter(({ execTime }) => toMilliseconds(execTime)! >= (toMilliseconds(order.orderTime) ?? 0))
    .reduce((sum, { quantity }) => sum + quantity, 0);

export interface Leftover extends Reduction {
  /** How many of the shares that it was to close are gone. */
  gone: number;
  /** Nobody knows what the order was placed for, so only the user changes it. */
  isUnclear: boolean;
}

/** Whether the fills since an exit last fitted tell why it is too large now. */
export function isExplained({ order, gone }: Leftover, fills: readonly BrokerExecution[]): boolean {
  const { outlived = 0 }: KnownOrder = order;
  return gone > 0 && Math.ceil(countSold(order, fills) - outlived) >= gone;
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
    return countShares(exits.filter((one: KnownOrder) => one.closes !== 0)) > held;
  });

/** Returns the exits that have become too large since something else has closed a part of their shares. */
export const findLeftovers = (account: ProtectedAccount): Leftover[] =>
  listClosings(account).flatMap(({ symbol, action }) => {
    const { owned, exits } = coverOf(account, symbol, sideOf({ action }));
    // A bracket's exits work only once its entry has filled completely.
    const working = exits.filter((order) => !findEntry(order, account.openOrders));
    const isLeftover = ({ closes = 0, ...order }: KnownOrder) =>
      countSentFor(order, account) !== null && closes > owned + order.filled;
    // What an order has opened, it wasn't there to close.
    const isUnclear = ({ closes = 0, filled, totalQuantity, ...order }: KnownOrder) =>
      closes > filled && (isStopOrder(order) || closes >= totalQuantity) && !isOfStrategy(order);
    const leftovers = working.filter(isLeftover);
    const unclear = working.filter((order) => !leftovers.includes(order) && isUnclear(order));
    return [
      ...shrinkExits(owned, sortByProtection(leftovers)),
      ...unclear.flatMap((order) => shrinkExits(owned, [order])),
    ].map((one) => {
      const { closes = 0, filled, remaining }: KnownOrder = one.order;
      // Those that stood beside each other for the same shares shrink by more than what is gone.
      const gone = Math.min(remaining, remaining + filled - one.quantity, closes - owned - filled);
      return { ...one, gone, isUnclear: unclear.includes(one.order) };
    });
  });
