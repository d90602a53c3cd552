/** Cancels and reduces the orders that give way to an exit. */
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '../../platform/logger';
import type { BrokerOrder } from '../../shared/broker-records';
import { errorMessage } from '../../shared/errors';
import type { Reduction } from '../../shared/exit-cover';
import { hasEndedEarly } from '../../shared/submitted-orders';
import { readHoldings } from '../open-account';
import type { BrokerAccount } from '../types';
import { exitObstacle } from './closing-orders';

const logger = createLogger('PositionExits');

/** Before each look. Alpaca takes 200 requests a minute, and a look at the account needs three. */
const PAUSES_MS = [0, 250, 250, 500, 1_000, 1_000, 1_000, 1_000];

/** Waits until none of the open orders is in the way. Rejects if one still is after 5 seconds. */
export async function waitUntilGone(
  account: BrokerAccount,
  isInTheWay: (order: BrokerOrder) => boolean,
): Promise<void> {
  for (const pauseMs of PAUSES_MS) {
    await wait(pauseMs);
    const { openOrders } = await readHoldings(account);
    if (!openOrders.some((order) => !hasEndedEarly(order.status) && isInTheWay(order))) return;
  }
  // Even one whose cancel was accepted may still fill, beside the exit.
  throw exitObstacle('EXITS_NOT_CANCELLED');
}

export async function cancelOrders(
  account: BrokerAccount,
  orders: readonly BrokerOrder[],
): Promise<void> {
  // Trust the open orders, not the cancel replies: cancelling one exit may cancel the other.
  await Promise.allSettled(orders.map(({ orderId }) => account.cancelOrder(orderId)));
  await waitUntilGone(account, ({ orderId }) => orders.some((order) => order.orderId === orderId));
}

export async function reduceOrders(
  account: BrokerAccount,
  reductions: readonly Reduction[],
): Promise<void> {
  try {
    for (const { order, quantity } of reductions)
      await account.modifyOrder(order.orderId, { quantity });
  } catch (error) {
    logger.warn("Can't reduce the resting exits:", errorMessage(error, 'no reason'));
    throw exitObstacle('EXITS_NOT_CANCELLED');
  }
  await waitUntilGone(account, ({ orderId, totalQuantity }) =>
    reductions.some(({ order, quantity }) => orderId === order.orderId && totalQuantity > quantity),
  );
}
