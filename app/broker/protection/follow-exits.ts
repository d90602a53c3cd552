import type {
  AccountName,
  BrokerExecution,
  BrokerOrder,
  RefusedOrder,
} from '../../shared/broker-records';
import { coverOf, isStopOrder } from '../../shared/exit-cover';
import { toMilliseconds } from '../../shared/value-readers';
import { findDayEnd } from './day-end';
import { countLacking, describeExit, type ProtectedHoldings } from './lacking-exits';
import type { ProtectiveExit } from './records';

interface Reading {
  account: AccountName;
  holdings: ProtectedHoldings;
  refusedOrders: readonly RefusedOrder[];
  executions: readonly BrokerExecution[];
  /** The orders that were open at the reading before. */
  earlierOrders: readonly BrokerOrder[];
  now: number;
}

/** Nothing else is known of it, so that all shares without an exit may be those that it was for. */
function describeRefused(
  { entryId: parentId = null, role, ...order }: RefusedOrder,
  account: AccountName,
): ProtectiveExit[] {
  if (role === 'parent') return [];
  const { quantity } = order;
  const position = { held: 0, averageCost: null, free: 0 };
  return [{ account, role, order: { ...order, parentId }, quantity, ...position, endsAt: null }];
}

/**
 * Compares the exits with what the broker lists now. One that it has no more is lost if it was refused,
 * if its day is over, or if a smaller take-profit has ended it. Any other has filled, or was cancelled.
 */
export function followExits(
  known: readonly ProtectiveExit[],
  { account, holdings, refusedOrders, executions, earlierOrders, now }: Reading,
): ProtectiveExit[] {
  const { openOrders } = holdings;
  const isListed = (id: unknown) => openOrders.some(({ orderId }) => orderId === id);
  // A refused closing order is reported as such.
  const findRefusal = ({ role, order }: ProtectiveExit) =>
    refusedOrders.find(
      (one) => one.orderId === order.orderId && (role === 'stop-loss' || one.role !== 'parent'),
    );
  const hadSmallerTwin = ({ order, quantity }: ProtectiveExit) =>
    earlierOrders.some((one) => one.parentId === order.parentId && one.remaining < quantity);
  const hasBracketFilled = ({ order }: ProtectiveExit) =>
    executions.some((fill) => fill.orderRef === order.orderRef && fill.action === order.action);
  function findLoss(exit: ProtectiveExit): ProtectiveExit['lost'] {
    const refusal = findRefusal(exit);
    if (refusal) return { cause: 'refused', reason: refusal.reason };
    if (exit.endsAt !== null && now >= exit.endsAt) return { cause: 'day', reason: null };
    const hasGivenWay = exit.order.parentId && hadSmallerTwin(exit) && hasBracketFilled(exit);
    return hasGivenWay ? { cause: 'exit', reason: null } : undefined;
  }
  /** Whether the order is to close shares by the end of the day. In a halted stock, it may not. */
  const closesToday = ({ orderId, symbol, parentId, tif }: BrokerOrder) =>
    parentId === null &&
    tif === 'DAY' &&
    coverOf(holdings, symbol).exits.some((one) => one.orderId === orderId);
  /** The user has had a whole day to close the shares, and keeps them. */
  const isOutdated = ({ lost, role, endsAt }: ProtectiveExit) =>
    lost?.cause === 'day' &&
    role === 'take-profit' &&
    now >= findDayEnd(account.broker, { tif: 'DAY', outsideRth: false }, endsAt!)!;
  /** Until then, more of its shares may come or go. */
  const isOpen = ({ displacedAt, order }: ProtectiveExit) =>
    displacedAt || isListed(order.parentId);

  const refused = refusedOrders
    .filter(({ orderId }) => known.every(({ order }) => order.orderId !== orderId))
    .flatMap((order) => describeRefused(order, account));
  const all = [...known, ...refused];
  const losses = new Map(all.map((exit) => [exit.order.orderId, exit.lost ?? findLoss(exit)]));
  const gone = all.filter(
    ({ displacedAt, order: { orderId } }) =>
      displacedAt || (losses.get(orderId) && !isListed(orderId)),
  );
  const settled = countLacking(
    gone.filter((exit) => !isOpen(exit)),
    holdings,
  );
  const kept = [...gone.filter(isOpen), ...settled]
    .map((exit) => (exit.displacedAt ? exit : { ...exit, lost: losses.get(exit.order.orderId) }))
    // The broker may go on to list a refusal until the day ends.
    .filter((exit) => (exit.quantity > 0 && !isOutdated(exit)) || findRefusal(exit));

  const working = openOrders
    .filter(
      (order) =>
        (isStopOrder(order) || closesToday(order)) &&
        kept.every((exit) => exit.order.orderId !== order.orderId),
    )
    .map((order) => {
      const placedAt = toMilliseconds(order.orderTime) ?? now;
      const endsAt =
        known.find((exit) => exit.order.orderId === order.orderId)?.endsAt ??
        findDayEnd(account.broker, order, placedAt);
      return describeExit(order, { account, endsAt }, kept, holdings);
    });
  return [...kept, ...working];
}
