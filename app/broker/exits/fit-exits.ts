/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { AccountName, BrokerExecution } from '../../shared/broker-records';
import { errorMessage, outcomeOf } from '../../shared/errors';
import type { Reduction } from '../../shared/exit-cover';
import { isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';
import { readWhole } from '../open-account';
import { isChanging } from './closing-orders';
import type { ExitServices } from './look-after-exits';

const logger = createLogger('PositionExits');

/** A broker reduces the other leg of a bracket itself, a moment later. */
const LOOKS = 2;
/** A broker may have lost a position for some minutes, and a split changes the orders later than the shares. */
const LOOKS_WITHOUT_FILLS = 120;
const LOOKS_AFTER_REFUSAL = 12;

const nameOf = ({ order: { orderId, remaining }, quantity }: Reduction) =>
  [orderId, remaining, quantity].join(' ');

/** Whether the shares that the exit has lost have been traded since it was placed. */
function isExplained({ order, quantity }: Reduction, fills: readonly BrokerExecution[]): boolean {
  const placedAt = toMilliseconds(order.orderTime) ?? 0;
  const traded = fills
    .filter(({ symbol, action }) => isSameSymbol(symbol, order.symbol) && action === order.action)
    .filter(({ execTime }) => toMilliseconds(execTime)! >= placedAt)
    .reduce((sum, fill) => sum + fill.quantity, 0);
  return Math.ceil(traded) >= Math.min(order.remaining, order.totalQuantity - quantity);
}

export function createExitFitter({ router, protection }: ExitServices) {
  /** In how many looks each one has been found. */
  let found = new Map<string, number>();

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
    found = new Map();
    if (!protection.hasCrowdedExits(router.nameBroker())) return;
    // The broker may be away.
    const trades = (await router.readAccount().catch(() => null))?.trades;
    if (!trades?.success) return;
    for (const leftover of protection.findLeftovers(trades)) {
      const { order } = leftover;
      const looks = (before.get(nameOf(leftover)) ?? 0) + 1;
      found.set(nameOf(leftover), looks);
      const needed = isExplained(leftover, trades.executions) ? LOOKS : LOOKS_WITHOUT_FILLS;
      if (looks < needed || isChanging(order)) continue;
      await fit(leftover, trades).catch((error: unknown) => {
        if (outcomeOf(error) === 'refused') {
          protection.reportLeftover(order.orderId);
          found.set(nameOf(leftover), looks - LOOKS_AFTER_REFUSAL);
        }
        logger.warn(
          `Order ${order.orderId} is too large, and stays so:`,
          errorMessage(error, 'no reason'),
        );
      });
    }
  };
}
