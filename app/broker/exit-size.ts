/**
 * An exit that is larger than what it protects would open a position in the opposite direction. Only
 * an ordinary order may do that.
 */
import type { BrokerOrder } from '../shared/broker-records';
import { InvalidInputError } from '../shared/errors';
import { isExitOrder } from '../shared/exit-orders';
import type { ManualOrderPayload, OrderSide } from '../shared/manual-orders';
import { isSameSymbol } from '../shared/symbols';
import { toAmountOrNull } from '../shared/value-readers';
import type { OpenAccount } from './open-account';
import type { OrderChange } from './types';

/** Returns the shares that an order on this side would close. */
async function readClosable(account: OpenAccount, symbol: string, side: OrderSide) {
  const { positions } = await account.getPositions();
  const held = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
  return Math.max(0, side === 'sell' ? held : -held);
}

export function assertExitFits(quantity: number, covered: number, symbol: string): void {
  if (quantity <= covered) return;
  throw new InvalidInputError(`The exit can be for ${covered} ${symbol} at most.`);
}

/** A stop-loss may also cover shares that are held already. */
export async function assertStopLossFits(
  account: OpenAccount,
  { symbol, side, quantity, stopLossQuantity }: ManualOrderPayload,
): Promise<void> {
  if (stopLossQuantity === null || stopLossQuantity <= quantity) return;
  const held = await readClosable(account, symbol, side === 'buy' ? 'sell' : 'buy');
  assertExitFits(stopLossQuantity, quantity + held, symbol);
}

/** Whether a strategy has sent the order. */
const isOfStrategy = ({ orderRef }: BrokerOrder) => /^(strategy:|PYSTRAT-)/.test(orderRef ?? '');

export async function assertChangeFits(
  account: OpenAccount,
  orderId: string,
  change: OrderChange,
): Promise<void> {
  const wanted = toAmountOrNull(change.quantity);
  if (wanted === null) return;
  const { openOrders } = await account.getDailyTrades();
  const order = openOrders.find((one) => String(one.orderId) === orderId);
  if (!order || !(isExitOrder(order) || isOfStrategy(order))) return;
  const side = order.action === 'SELL' ? 'sell' : 'buy';
  const held = await readClosable(account, order.symbol, side);
  // Without a position to close, a strategy's own order is an entry.
  if (!isExitOrder(order) && held === 0) return;
  const entry = openOrders.find((one) => one.orderId === order.parentId);
  assertExitFits(wanted, order.filled + held + (entry?.remaining ?? 0), order.symbol);
}
