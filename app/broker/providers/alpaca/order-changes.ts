/** Which orders Alpaca can modify, and the reasons why it can't modify the others. */
import { AppError } from '../../../shared/errors';
import type { OrderSide } from '../../../shared/manual-orders';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { followTrigger } from '../../order-prices';
import { isOpen } from './orders';
import type { AlpacaOrder } from './records';

const SEND_ANEW = 'Cancel it and send a new order.';

const unchangeableStates: Record<string, string> = {
  accepted: `Alpaca can't change an order that still waits for the market to open. ${SEND_ANEW}`,
  pending_new: 'The order is on its way to the market. Try again in a moment.',
  pending_replace: 'An earlier change of the order is under way. Try again in a moment.',
  pending_cancel: 'The order is being cancelled.',
};

export const countFilled = (order: AlpacaOrder): number =>
  toFiniteNumberOrNull(order.filled_qty) ?? 0;

/** Throws for an order that Alpaca can't modify, or whose filled shares it could fill again. */
export function assertChangeable(order: AlpacaOrder): void {
  const { status, notional, type } = order;
  const quantity = toFiniteNumberOrNull(order.qty);
  const filled = countFilled(order);
  const refusal =
    (filled > 0 &&
      isOpen(order) &&
      `${filled} shares of this order are filled already, and Alpaca could fill them again after a change. Cancel it and send the rest as a new order.`) ||
    unchangeableStates[status ?? ''] ||
    (notional != null && `Alpaca can't change an order by amount. ${SEND_ANEW}`) ||
    (quantity !== null &&
      quantity % 1 !== 0 &&
      `Alpaca can't change an order for a part of a share. ${SEND_ANEW}`) ||
    (type === 'trailing_stop' &&
      `A trailing stop moves by itself, and only Alpaca's own site can change its distance. ${SEND_ANEW}`);
  if (refusal) throw new AppError(refusal);
}

/** Returns the new price in the field that the order type uses. */
export function changePrice(order: AlpacaOrder, price: number): Record<string, string> {
  switch (order.type) {
    case 'limit':
      return { limit_price: String(price) };
    case 'stop':
      return { stop_price: String(price) };
    case 'stop_limit': {
      const triggerPrice = toFiniteNumberOrNull(order.stop_price);
      const limitPrice = toFiniteNumberOrNull(order.limit_price);
      if (triggerPrice === null || limitPrice === null) return { stop_price: String(price) };
      const limit = followTrigger(order.side as OrderSide, { triggerPrice, limitPrice }, price);
      return { stop_price: String(price), limit_price: String(limit) };
    }
    case 'market':
      throw new AppError('A market order has no price to change.');
    default:
      throw new AppError(`This order can only be changed at Alpaca. ${SEND_ANEW}`);
  }
}
