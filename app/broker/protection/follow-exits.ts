import type { AccountName, BrokerOrder, RefusedOrder } from '../../shared/broker-records';
import { coverOf, isStopOrder } from '../../shared/exit-cover';
import { toMilliseconds } from '../../shared/value-readers';
import { findDayEnd } from './day-end';
import { countLacking, describeExit, type ProtectedHoldings } from './lacking-exits';
import type { ProtectiveExit } from './records';

interface Reading {
  account: AccountName;
  holdings: ProtectedHoldings;
  refusedOrders: readonly RefusedOrder[];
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
 * Compares the exits with what the broker lists now. A stop-loss that it has no more is lost, unless its
 * cancellation was seen, or another version of it has taken its place. If it has filled, no shares lack it.
 */
export function followExits(
  known: readonly ProtectiveExit[],
  { account, holdings, refusedOrders, now }: Reading,
): ProtectiveExit[] {
  const { openOrders } = holdings;
  const isListed = (id: unknown) => openOrders.some(({ orderId }) => orderId === id);
  // A refused closing order is reported as such.
  const findRefusal = ({ role, order }: ProtectiveExit) =>
    refusedOrders.find(
      (one) => one.orderId === order.orderId && (role === 'stop-loss' || one.role !== 'parent'),
    );
  const isCancelled = ({ order: { status = '', orderRef, action } }: ProtectiveExit) =>
    /^pending_?cancel$/i.test(status) ||
    openOrders.some(
      (one) => orderRef && one.orderRef === orderRef && one.action === action && isStopOrder(one),
    );
  function findLoss(exit: ProtectiveExit): ProtectiveExit['lost'] {
    const refusal = findRefusal(exit);
    if (refusal) return { cause: 'refused', reason: refusal.reason };
    if (exit.endsAt !== null && now >= exit.endsAt) return { cause: 'day', reason: null };
    const isLost = exit.role === 'stop-loss' && !isCancelled(exit);
    return isLost ? { cause: 'exit', reason: null } : undefined;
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
  const gone = [...known, ...refused].filter(
    (exit) => exit.displacedAt || (!isListed(exit.order.orderId) && (exit.lost ?? findLoss(exit))),
  );
  // What a displaced one protects doesn't become free meanwhile.
  const settled = countLacking(
    gone.filter((exit) => exit.displacedAt || !isOpen(exit)),
    holdings,
  ).filter((exit) => !exit.displacedAt);
  const kept = [...gone.filter(isOpen), ...settled]
    .map((exit) => (exit.displacedAt ? exit : { ...exit, lost: exit.lost ?? findLoss(exit) }))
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
