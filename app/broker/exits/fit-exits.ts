/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole, type NamedAccount } from '../open-account';
import type { Leftover } from '../protection';

const logger = createLogger('PositionExits');

/** Changes the exits that have become too large, as far as they are meant. Must have their symbol's turn. */
export async function fitExits(
  account: NamedAccount,
  isMeant: (leftover: Leftover) => boolean,
): Promise<void> {
  const { protection } = account;
  await readWhole(account);
  for (const leftover of protection.findLeftovers(account)) {
    const { order, quantity, isSold, isUnclear } = leftover;
    if (isUnclear || !isMeant(leftover)) continue;
    if (quantity > 0) await account.modifyOrder(order.orderId, { quantity });
    else await account.cancelOrder(order.orderId);
    if (!isSold) protection.abandon(account, order);
    // Shares that are bought before the next reading haven't lost it.
    else if (quantity === 0) protection.forget(account, order.orderId)();
    logger.info(
      `Order ${order.orderId} is for ${quantity} ${order.symbol} now: others have filled.`,
    );
  }
}

/**
 * Changes a symbol's exits that are too large, as far as the broker lets us. Must have its turn. By default,
 * only a sale explains one: a broker may lose a position for a moment.
 */
export async function fitExitsIn(
  account: NamedAccount,
  symbol: string,
  isMeant = ({ isSold }: Leftover) => isSold,
): Promise<void> {
  await fitExits(account, (one) => isSameSymbol(one.order.symbol, symbol) && isMeant(one)).catch(
    (error: unknown) => {
      const reason = errorMessage(error, 'no reason');
      logger.warn(`Exits of ${symbol} may be too large still:`, reason);
    },
  );
}
