/** Which orders Alpaca can modify, and the reasons why it can't modify the others. */
import { codedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import type { OrderSide, OrderType } from '../../../shared/manual-orders';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { changePrice } from '../../order-prices';
import { orderClassOf, toText } from './order-body';
import { countFilled, isOpen, isStop } from './orders';
import type { AlpacaOrder } from './records';

/** Throws for an order that Alpaca can't modify, or whose filled shares it could fill again. */
export function assertChangeable(order: AlpacaOrder, isInPlace: boolean): void {
  const { notional, type, status } = order;
  const hasPartOfShare = (toFiniteNumberOrNull(order.qty) ?? 0) % 1 !== 0;
  const filled = countFilled(order);
  const refusal =
    (filled > 0 && isOpen(order) && codedText('ALPACA_PARTLY_FILLED', { filled })) ||
    (status === 'pending_cancel' && codedText('ALPACA_CANCEL_UNDER_WAY')) ||
    ((notional != null || hasPartOfShare || type === 'trailing_stop') &&
      codedText('ALPACA_NOT_CHANGEABLE'));
  if (refusal) throw new AppError(refusal);
  const delay =
    (status === 'pending_replace' && codedText('ALPACA_CHANGE_UNDER_WAY')) ||
    // Alpaca replaces only an order that has reached the market.
    (isInPlace && status === 'accepted' && codedText('ALPACA_WAITS_FOR_OPEN')) ||
    (isInPlace && status === 'pending_new' && codedText('ALPACA_ORDER_ON_ITS_WAY'));
  // A strategy that moves its stop-loss tries again.
  if (delay) throw new AppError(delay, { outcome: 'notSent' });
}

/** In Alpaca's fields. */
export type NewTerms = Partial<Record<'qty' | 'limit_price' | 'stop_price', string>>;

const ownTypes: Record<string, OrderType> = {
  market: 'market',
  limit: 'limit',
  stop: 'stop',
  stop_limit: 'stop',
};

export function changeTerms(order: AlpacaOrder, price: number): NewTerms {
  const orderType = ownTypes[order.type ?? ''];
  if (!orderType) throw new AppError(codedText('ALPACA_NOT_CHANGEABLE'));
  const side = order.side as OrderSide;
  const stopPrice = toFiniteNumberOrNull(order.stop_price);
  const limitPrice = toFiniteNumberOrNull(order.limit_price);
  const changed = changePrice({ orderType, side, stopPrice, limitPrice }, price);
  return { stop_price: toText(changed.stopPrice), limit_price: toText(changed.limitPrice) };
}

/** Returns the request body that sends an unfilled order again, with the legs that it still has. */
export function repeatOrder(order: AlpacaOrder): Record<string, unknown> {
  const { symbol, qty, side, type, time_in_force, extended_hours } = order;
  const target = order.legs?.find((leg) => !isStop(leg));
  const stop = order.legs?.find(isStop);
  const pricesOf = ({ limit_price, stop_price }: AlpacaOrder) => ({
    limit_price: limit_price ?? undefined,
    stop_price: stop_price ?? undefined,
  });
  return {
    symbol,
    qty,
    side,
    type,
    time_in_force,
    extended_hours,
    order_class: orderClassOf([target, stop]),
    ...pricesOf(order),
    take_profit: target && pricesOf(target),
    stop_loss: stop && pricesOf(stop),
  };
}
