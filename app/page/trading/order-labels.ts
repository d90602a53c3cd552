/** An order's terms and status in the user's language. */
import type { OrderSide, OrderType } from '../../shared/manual-orders';
import { isTextKey, type Translate } from '../foundation/i18n';

export const formatOrderSide = (t: Translate, side: OrderSide) => t(`tradingOrders.side.${side}`);

export const formatOrderType = (t: Translate, type: OrderType) => t(`tradingOrders.type.${type}`);

const priceLabels = {
  market: 'tradingOrders.price',
  limit: 'tradingOrders.limitPrice',
  stop: 'tradingOrders.stopTrigger',
} as const;

export const priceFieldLabel = (t: Translate, type: OrderType) => t(priceLabels[type]);

/** A status without a text stays the broker's. */
export function writeOrderStatus(t: Translate, status: string): string {
  const key = `portfolio.orderStatus.${status.toLowerCase()}` as const;
  return isTextKey(key) ? t(key) : status;
}
