/**
 * An exit that is larger than what it protects would open a position in the opposite direction. Only
 * an ordinary order may do that.
 */
import { codedText } from '../shared/coded-texts';
import { InvalidInputError } from '../shared/errors';
import { countBare, coverOf, isLeg, sideOf, wholeShares } from '../shared/exit-cover';
import type { ManualOrderPayload } from '../shared/manual-orders';
import { isOfStrategy } from '../shared/strategy-order-rules';
import { toAmountOrNull } from '../shared/value-readers';
import { readHoldings } from './open-account';
import type { BrokerAccount, OrderChange } from './types';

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
  const { held } = coverOf(await readHoldings(account), symbol, side === 'buy' ? 'sell' : 'buy');
  assertExitFits(stopLossQuantity, quantity + wholeShares(held), symbol);
}

/** An exit may grow to the shares that no other order closes. */
export async function assertChangeFits(
  account: BrokerAccount,
  orderId: string,
  change: OrderChange,
): Promise<void> {
  const wanted = toAmountOrNull(change.quantity);
  if (wanted === null) return;
  const holdings = await readHoldings(account);
  const order = holdings.openOrders.find((one) => String(one.orderId) === orderId);
  if (!order || wanted <= order.totalQuantity || !(isLeg(order) || isOfStrategy(order))) return;
  const { symbol, filled } = order;
  const cover = coverOf(holdings, symbol, sideOf(order));
  // Without a position to close, a strategy's own order is an entry.
  if (!isLeg(order) && cover.held === 0) return;
  const arriving =
    holdings.openOrders.find((one) => one.orderId === order.parentId)?.remaining ?? 0;
  assertExitFits(wanted, filled + wholeShares(countBare(order, cover)) + arriving, symbol);
}
