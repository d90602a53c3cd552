/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage, outcomeOf } from '../../shared/errors';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole, type NamedAccount } from '../open-account';
import type { Leftover } from '../protection';

const logger = createLogger('PositionExits');

/**
 * Changes a symbol's exits that have become too large, as far as the broker lets us. Must have the symbol's
 * turn. By default, only a sale explains one: a broker may lose a position for a moment.
 */
export async function fitExits(
  account: NamedAccount,
  symbol: string,
  isMeant = ({ isSold }: Leftover) => isSold,
): Promise<void> {
  const { protection } = account;
  // What fails here is made good by a later look.
  if (!(await readWhole(account).catch(() => null))) return;
  for (const leftover of protection.findLeftovers(account)) {
    const { order, quantity, isUnclear } = leftover;
    const { orderId } = order;
    if (isUnclear || !isSameSymbol(order.symbol, symbol) || !isMeant(leftover)) continue;
    try {
      if (quantity > 0) await account.modifyOrder(orderId, { quantity });
      else {
        await account.cancelOrder(orderId);
        // It hasn't ended by itself.
        protection.forget(account, orderId)();
      }
      protection.abandon(account, leftover);
      logger.info(`Order ${orderId} is for ${quantity} ${symbol} now: others have filled.`);
    } catch (error) {
      if (outcomeOf(error) === 'refused') protection.reportLeftover(orderId);
      const reason = errorMessage(error, 'no reason');
      logger.warn(`Order ${orderId} is too large, and stays so:`, reason);
    }
  }
}
