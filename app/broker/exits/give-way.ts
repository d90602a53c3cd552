/** Cancels and reduces the orders that give way to an exit, and restores the reduced ones. */
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '../../platform/logger';
import type { BrokerOrder, OrderId } from '../../shared/broker-records';
import { codedText } from '../../shared/coded-texts';
import { AppError, errorMessage } from '../../shared/errors';
import type { Reduction } from '../../shared/exit-cover';
import { hasEndedEarly } from '../../shared/submitted-orders';
import { readWhole } from '../open-account';
import type { BrokerAccount } from '../types';

const logger = createLogger('PositionExits');

const notCancelled = () => new AppError(codedText('EXITS_NOT_CANCELLED'), { outcome: 'notSent' });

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
    const { openOrders } = (await readWhole(account)).trades;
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
  if (left.length > 0) throw notCancelled();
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

/**
 * Reduces the orders. Returns a function that restores them, for an exit that then fails. Rejects if
 * the broker refuses, once the orders reduced before are restored.
 */
export async function reduceOrders(
  account: BrokerAccount,
  reductions: readonly Reduction[],
): Promise<() => Promise<void>> {
  const done: { orderId: OrderId; quantity: number }[] = [];
  /** What can't be restored is left to a new stop-loss. */
  async function restore(): Promise<void> {
    for (const { orderId, quantity } of done.splice(0)) {
      await resize(account, orderId, quantity).catch((error: unknown) =>
        logger.warn(`Order ${orderId} stays reduced:`, errorMessage(error, 'no reason')),
      );
    }
  }
  try {
    for (const { order, quantity } of reductions) {
      const orderId = await resize(account, order.orderId, quantity);
      done.push({ orderId, quantity: order.totalQuantity });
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
    throw notCancelled();
  }
  return restore;
}
