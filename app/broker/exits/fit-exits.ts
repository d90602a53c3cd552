/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { Reduction } from '../../shared/exit-cover';
import { readWhole, type NamedAccount } from '../open-account';
import { explainLeftover, type Protection } from '../protection';

const logger = createLogger('PositionExits');

/** Changes the exits that have become too large, as far as they are meant. Must have their symbol's turn. */
export async function fitExits(
  account: NamedAccount,
  protection: Pick<Protection, 'findLeftovers'>,
  isMeant: (leftover: Reduction, reason: ReturnType<typeof explainLeftover>) => boolean,
): Promise<void> {
  const { executions } = (await readWhole(account)).trades;
  for (const leftover of protection.findLeftovers(account)) {
    const { order, quantity } = leftover;
    if (!isMeant(leftover, explainLeftover(leftover, executions))) continue;
    if (quantity > 0) await account.modifyOrder(order.orderId, { quantity });
    else await account.cancelOrder(order.orderId);
    logger.info(
      `Order ${order.orderId} is for ${quantity} ${order.symbol} now: others have filled.`,
    );
  }
}
