/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { Reduction } from '../../shared/exit-cover';
import { readWhole, type NamedAccount } from '../open-account';
import type { Protection } from '../protection';

const logger = createLogger('PositionExits');

/** Changes the exits that have become too large, as far as they are meant. Must have their symbol's turn. */
export async function fitExits(
  account: NamedAccount,
  protection: Pick<Protection, 'findLeftovers'>,
  isMeant: (leftover: Reduction) => boolean,
): Promise<void> {
  await readWhole(account);
  for (const { order, quantity } of protection.findLeftovers(account).filter(isMeant)) {
    const { orderId, symbol } = order;
    if (quantity > 0) await account.modifyOrder(orderId, { quantity });
    else await account.cancelOrder(orderId);
    logger.info(`Order ${orderId} is for ${quantity} ${symbol} now: others have filled.`);
  }
}
