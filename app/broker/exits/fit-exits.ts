/**
 * Orders that close the same shares may stand beside each other, such as a take-profit beside a stop-loss.
 * Once one has filled, the others are reduced or cancelled: they would open a position in the opposite
 * direction.
 */
import { createLogger } from '../../platform/logger';
import type { BrokerExecution, BrokerOrder } from '../../shared/broker-records';
import type { Reduction } from '../../shared/exit-cover';
import { readSignalReference } from '../../shared/python-strategy-signals';
import { isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';
import { readWhole, type NamedAccount } from '../open-account';
import type { Protection } from '../protection';

const logger = createLogger('PositionExits');

const isOfSignal = ({ orderRef }: Pick<BrokerOrder, 'orderRef'>) =>
  readSignalReference(orderRef).signalId !== undefined;

/**
 * Tells why an exit is too large, as far as the fills since it was placed do: its shares were sold, or a
 * Python strategy is short beside them and only hides them, since it sells no shares but its own.
 */
export function explainLeftover(
  { order, quantity }: Reduction,
  fills: readonly BrokerExecution[],
): 'sold' | 'hidden' | 'unknown' {
  const placedAt = toMilliseconds(order.orderTime) ?? 0;
  const gone = Math.min(order.remaining, order.totalQuantity - quantity);
  const own = fills
    .filter(({ symbol, action }) => isSameSymbol(symbol, order.symbol) && action === order.action)
    .filter(({ execTime }) => toMilliseconds(execTime)! >= placedAt);
  const isEnough = (some: readonly BrokerExecution[]) =>
    Math.ceil(some.reduce((sum, fill) => sum + fill.quantity, 0)) >= gone;
  if (isEnough(own.filter((fill) => isOfSignal(order) || !isOfSignal(fill)))) return 'sold';
  return isEnough(own.filter(isOfSignal)) ? 'hidden' : 'unknown';
}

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
