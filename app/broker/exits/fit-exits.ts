/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { BrokerOrder } from '../../shared/broker-records';
import { findEntry, type Reduction } from '../../shared/exit-cover';
import { readWhole, type NamedAccount } from '../open-account';
import { isExplained, type Protection } from '../protection';
import { cancelOrders } from './give-way';
import { restoreExits } from './restore-exits';

const logger = createLogger('PositionExits');

/** Changes the exits that have become too large, as far as they are meant. Must have their symbol's turn. */
export async function fitExits(
  account: NamedAccount,
  protection: Protection,
  isMeant: (leftover: Reduction, isSold: boolean) => boolean,
): Promise<void> {
  const { executions, openOrders } = (await readWhole(account)).trades;
  for (const leftover of protection.findLeftovers(account)) {
    const { order, quantity } = leftover;
    const isSold = isExplained(leftover, executions);
    if (!isMeant(leftover, isSold)) continue;
    const entry = findEntry(order, openOrders);
    const legs = entry ? openOrders.filter((one) => findEntry(one, [entry])) : [order];
    if (entry) await endEntry(account, entry, legs, protection);
    else if (quantity > 0) await account.modifyOrder(order.orderId, { quantity });
    else await account.cancelOrder(order.orderId);
    if (!isSold) protection.abandon(account, legs);
    // The next look finds the others.
    if (entry) return;
    logger.info(
      `Order ${order.orderId} is for ${quantity} ${order.symbol} now: others have filled.`,
    );
  }
}

/** The exits of an entry that still fills can't be reduced: the stop-loss is placed anew for what is left. */
async function endEntry(
  account: NamedAccount,
  entry: BrokerOrder,
  legs: readonly BrokerOrder[],
  protection: Protection,
): Promise<void> {
  protection.displace(account, legs);
  await cancelOrders(account, [entry]);
  protection.reportEntries(account, [entry]);
  await restoreExits(account, legs[0]!, protection);
}
