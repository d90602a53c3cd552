/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { AccountName } from '../../shared/broker-records';
import { errorMessage, outcomeOf } from '../../shared/errors';
import type { Reduction } from '../../shared/exit-cover';
import { readWhole } from '../open-account';
import type { ExitServices } from './look-after-exits';

const logger = createLogger('PositionExits');

const nameOf = ({ order: { orderId, remaining }, quantity }: Reduction) =>
  [orderId, remaining, quantity].join(' ');

export function createExitFitter({ router, protection }: ExitServices) {
  /** What the last look has found: a broker reduces the other leg of a bracket itself, a moment later. */
  let found: string[] = [];

  const fit = (leftover: Reduction, name: AccountName) =>
    router.takeTurn(leftover.order.symbol, { account: name }, async (account) => {
      await readWhole(account);
      const isStill = (one: Reduction) => nameOf(one) === nameOf(leftover);
      if (!protection.findLeftovers(account).some(isStill)) return;
      const { order, quantity } = leftover;
      if (quantity > 0) await account.modifyOrder(order.orderId, { quantity });
      else await account.cancelOrder(order.orderId);
      logger.info(
        `Order ${order.orderId} is for ${quantity} ${order.symbol} now: others have filled.`,
      );
    });

  return async function fitExits(): Promise<void> {
    const before = found;
    found = [];
    if (!protection.hasCrowdedExits(router.nameBroker())) return;
    // The broker may be away.
    const trades = (await router.readAccount().catch(() => null))?.trades;
    if (!trades?.success) return;
    for (const leftover of protection.findLeftovers(trades)) {
      found.push(nameOf(leftover));
      if (!before.includes(nameOf(leftover))) continue;
      await fit(leftover, trades).catch((error: unknown) => {
        const { orderId } = leftover.order;
        if (outcomeOf(error) === 'refused') protection.reportLeftover(orderId);
        logger.warn(
          `Order ${orderId} is too large, and stays so:`,
          errorMessage(error, 'no reason'),
        );
      });
    }
  };
}
