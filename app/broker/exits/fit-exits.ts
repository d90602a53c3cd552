/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage, outcomeOf } from '../../shared/errors';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole, type NamedAccount } from '../open-account';
import type { ExitServices } from './look-after-exits';

const logger = createLogger('PositionExits');

export function createExitFitter({ router, protection }: ExitServices) {
  /** What the last look has found: a broker reduces the other leg of a bracket itself, a moment later. */
  let found = new Set<string>();

  return async function fitExits(): Promise<void> {
    const before = found;
    found = new Set();

    async function fit(account: NamedAccount, symbol: string): Promise<void> {
      await readWhole(account);
      for (const { order, quantity } of protection.findLeftovers(account)) {
        const { orderId, remaining } = order;
        if (!isSameSymbol(order.symbol, symbol)) continue;
        const finding = [orderId, remaining, quantity].join(' ');
        found.add(finding);
        if (!before.has(finding)) continue;
        const change =
          quantity > 0 ? account.modifyOrder(orderId, { quantity }) : account.cancelOrder(orderId);
        await change.catch((error: unknown) => {
          if (outcomeOf(error) === 'refused') protection.reportLeftover(orderId);
          throw error;
        });
        logger.info(`Order ${orderId} in ${symbol} is for ${quantity} now, as others have filled.`);
      }
    }

    for (const { account, symbol } of protection.listCrowded()) {
      if (account.broker !== router.nameBroker()) continue;
      await router
        .takeTurn(symbol, { account }, (open) => fit(open, symbol))
        .catch((error: unknown) => {
          // Another account is active, or the broker is away.
          if (outcomeOf(error) === 'notSent') return;
          logger.warn(`Can't reduce the exits of ${symbol}:`, errorMessage(error, 'no reason'));
        });
    }
  };
}
