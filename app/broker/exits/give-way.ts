/** Cancels and reduces the orders that give way to an exit, and restores the reduced ones. */
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '../../platform/logger';
import type { BrokerOrder, OrderId } from '../../shared/broker-records';
import { errorMessage } from '../../shared/errors';
import { countFor, coverOf, sideOf, wholeShares, type Reduction } from '../../shared/exit-cover';
import { hasEndedEarly } from '../../shared/submitted-orders';
import { readHoldings } from '../open-account';
import type { BrokerAccount } from '../types';
import { exitObstacle } from './closing-orders';

const logger = createLogger('PositionExits');

const POLL_INTERVAL_MS = 250;
const MAX_POLLS = 20;

/**
 * Waits until none of the open orders is in the way. Returns those that still are after 5 seconds.
 */
async function waitUntilGone(
  account: BrokerAccount,
  isInTheWay: (order: BrokerOrder) => boolean,
): Promise<BrokerOrder[]> {
  for (let poll = 1; ; poll += 1) {
    const { openOrders } = await readHoldings(account);
    const left = openOrders.filter((order) => !hasEndedEarly(order.status) && isInTheWay(order));
    if (left.length === 0 || poll === MAX_POLLS) return left;
    await wait(POLL_INTERVAL_MS);
  }
}

export async function cancelOrders(
  account: BrokerAccount,
  orders: readonly BrokerOrder[],
): Promise<void> {
  // Trust the open orders, not the cancel replies: cancelling one exit may cancel the other.
  await Promise.allSettled(orders.map(({ orderId }) => account.cancelOrder(orderId)));
  const left = await waitUntilGone(account, ({ orderId }) =>
    orders.some((order) => order.orderId === orderId),
  );
  // Even one whose cancel was accepted may still fill, beside the exit.
  if (left.length > 0) throw exitObstacle('EXITS_NOT_CANCELLED');
}

/** Returns the order's id, which Alpaca changes with each modification. */
async function resize(
  account: BrokerAccount,
  orderId: OrderId,
  quantity: number,
): Promise<OrderId> {
  const { order } = await account.modifyOrder(orderId, { quantity });
  return order?.orderId ?? orderId;
}

interface ReducedOrder {
  /** As it was. */
  order: BrokerOrder;
  orderId: OrderId;
}

const warnOfRest = (error: unknown) =>
  logger.warn('An order stays reduced:', errorMessage(error, 'no reason'));

/** Enlarges the orders again, for the shares that are still held and that no other order closes. */
async function enlarge(account: BrokerAccount, reduced: readonly ReducedOrder[]): Promise<void> {
  const [first] = reduced;
  if (!first) return;
  const { order: closing } = first;
  const cover = coverOf(await readHoldings(account), closing.symbol, sideOf(closing));
  for (const { order, orderId } of reduced) {
    // Some of its shares may have filled meanwhile, by itself or by the other leg.
    const now = cover.exits.find((one) => one.orderId === orderId);
    if (!now) continue;
    const shares = wholeShares(Math.min(order.remaining, countFor(now, cover)));
    if (shares <= now.remaining) continue;
    now.remaining = shares;
    await resize(account, orderId, now.filled + shares).catch(warnOfRest);
  }
}

/**
 * Reduces the orders. Returns a function that restores them, for an exit that then fails. Rejects if
 * the broker refuses, once the orders reduced before are restored.
 */
export async function reduceOrders(
  account: BrokerAccount,
  reductions: readonly Reduction[],
): Promise<() => Promise<void>> {
  const reduced: ReducedOrder[] = [];
  /** What can't be restored is left to a new stop-loss. */
  const restore = () => enlarge(account, reduced.splice(0)).catch(warnOfRest);
  try {
    for (const { order, quantity } of reductions) {
      reduced.push({ order, orderId: await resize(account, order.orderId, quantity) });
    }
    const left = await waitUntilGone(account, ({ orderId, totalQuantity }) =>
      reductions.some(
        ({ order, quantity }) => orderId === order.orderId && totalQuantity > quantity,
      ),
    );
    if (left.length > 0) throw new Error('The broker still lists the old quantity.');
  } catch (error) {
    await restore();
    logger.warn("Can't reduce the resting exits:", errorMessage(error, 'no reason'));
    throw exitObstacle('EXITS_NOT_CANCELLED');
  }
  return restore;
}
