/**
 * An exit that is larger than what it protects would open a position in the opposite direction. Only
 * an ordinary order may do that.
 */
import type { BrokerOrder } from '../shared/broker-records';
import { codedText } from '../shared/coded-texts';
import { InvalidInputError } from '../shared/errors';
import { countExitShares, exitGroupOf, isExitOrder } from '../shared/exit-orders';
import type { ManualOrderPayload, OrderSide } from '../shared/manual-orders';
import { readSignalReference } from '../shared/python-strategy-signals';
import { makeOrderRef } from '../shared/strategy-order-rules';
import { isSameSymbol } from '../shared/symbols';
import { toAmountOrNull } from '../shared/value-readers';
import { countClosable, findClosingOrders, isMarketOrder } from './exits/closing-orders';
import { readWhole } from './open-account';
import type { BrokerAccount, OrderChange } from './types';

/** Returns the shares that an order on this side would close, and the open orders. */
async function readClosable(broker: BrokerAccount, symbol: string, side: OrderSide) {
  const { account, trades } = await readWhole(broker);
  const position = account.positions.find((one) => isSameSymbol(one.symbol, symbol))?.position;
  return { held: countClosable(side, position ?? 0), openOrders: trades.openOrders };
}

export function assertExitFits(quantity: number, covered: number, symbol: string): void {
  if (quantity <= covered) return;
  throw new InvalidInputError(codedText('EXIT_TOO_LARGE', { quantity: covered, symbol }));
}

/** A stop-loss may also cover shares that are held already. */
export async function assertStopLossFits(
  account: BrokerAccount,
  { symbol, side, quantity, stopLossQuantity }: ManualOrderPayload,
): Promise<void> {
  if (stopLossQuantity === null || stopLossQuantity <= quantity) return;
  const { held } = await readClosable(account, symbol, side === 'buy' ? 'sell' : 'buy');
  assertExitFits(stopLossQuantity, quantity + held, symbol);
}

/** Returns the shares that an order on this side would close, without those that are being sold. */
async function countLeft(account: BrokerAccount, symbol: string, side: OrderSide): Promise<number> {
  const { held, openOrders } = await readClosable(account, symbol, side);
  const closing = findClosingOrders(side, openOrders).filter(
    (order) => isSameSymbol(order.symbol, symbol) && isMarketOrder(order),
  );
  return held - countExitShares(closing);
}

/** An order to close a position must not open one, because others have closed it meanwhile. */
export async function assertStillHeld(
  account: BrokerAccount,
  { symbol, side, quantity }: ManualOrderPayload,
): Promise<void> {
  // An account that can't be read doesn't keep anybody from getting out.
  const left = await countLeft(account, symbol, side).catch(() => Infinity);
  if (left <= 0) throw new InvalidInputError(codedText('NO_POSITION_LEFT'));
  assertExitFits(quantity, left, symbol);
}

/** Whether a strategy has sent the order. */
const isOfStrategy = ({ orderRef }: BrokerOrder) =>
  orderRef?.startsWith(makeOrderRef('')) || readSignalReference(orderRef).signalId !== undefined;

/** An exit may grow to the shares that no other order closes. */
export async function assertChangeFits(
  account: BrokerAccount,
  orderId: string,
  change: OrderChange,
): Promise<void> {
  const wanted = toAmountOrNull(change.quantity);
  if (wanted === null) return;
  const reading = await readWhole(account);
  const { openOrders } = reading.trades;
  const order = openOrders.find((one) => String(one.orderId) === orderId);
  if (!order || wanted <= order.totalQuantity || !(isExitOrder(order) || isOfStrategy(order)))
    return;
  const { symbol, filled } = order;
  const side = order.action === 'SELL' ? 'sell' : 'buy';
  const position = reading.account.positions.find((one) => isSameSymbol(one.symbol, symbol));
  const held = countClosable(side, position?.position ?? 0);
  // Without a position to close, a strategy's own order is an entry.
  if (!isExitOrder(order) && held === 0) return;
  const others = findClosingOrders(side, openOrders).filter(
    (one) => isSameSymbol(one.symbol, symbol) && exitGroupOf(one) !== exitGroupOf(order),
  );
  const arriving = openOrders.find((one) => one.orderId === order.parentId)?.remaining ?? 0;
  const free = Math.max(0, held - countExitShares(others));
  assertExitFits(wanted, filled + free + arriving, symbol);
}
