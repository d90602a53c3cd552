/** Which orders Alpaca can modify, and the reasons why it can't modify the others. */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import type { OrderSide } from '../../../shared/manual-orders';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { followTrigger } from '../../order-prices';
import { isOpen } from './orders';
import type { AlpacaOrder } from './records';

const unchangeableStates: Record<string, CodedText> = {
  accepted: codedText('ALPACA_WAITS_FOR_OPEN'),
  pending_new: codedText('ALPACA_ORDER_ON_ITS_WAY'),
  pending_replace: codedText('ALPACA_CHANGE_UNDER_WAY'),
  pending_cancel: codedText('ALPACA_CANCEL_UNDER_WAY'),
};

export const countFilled = (order: AlpacaOrder): number =>
  toFiniteNumberOrNull(order.filled_qty) ?? 0;

/** Throws for an order that Alpaca can't modify, or whose filled shares it could fill again. */
export function assertChangeable(order: AlpacaOrder): void {
  const { status, notional, type } = order;
  const quantity = toFiniteNumberOrNull(order.qty);
  const filled = countFilled(order);
  const refusal =
    (filled > 0 && isOpen(order) && codedText('ALPACA_PARTLY_FILLED', { filled })) ||
    unchangeableStates[status ?? ''] ||
    (notional != null && codedText('ALPACA_ORDER_BY_AMOUNT')) ||
    (quantity !== null && quantity % 1 !== 0 && codedText('ALPACA_PART_OF_SHARE')) ||
    (type === 'trailing_stop' && codedText('ALPACA_TRAILING_STOP'));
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
      throw new AppError(codedText('MARKET_ORDER_HAS_NO_PRICE'));
    default:
      throw new AppError(codedText('ALPACA_CHANGE_IT_THERE'));
  }
}
