import type { BrokerOrder } from '../../shared/broker-records';
import { ORDER_TYPES, orderTypeLabels, type OrderType } from '../../shared/manual-orders';
import { roundOrderPrice } from './order-prices';
import type { OrderEditRequest } from './types';

/** The ticket's type for that of a broker's order; null for one that it doesn't have. */
function readOrderType(label: string): OrderType | null {
  // A stop order without a limit, which only the broker's own platform can place.
  if (label === 'STP') return 'stop';
  return ORDER_TYPES.find((type) => orderTypeLabels[type] === label) ?? null;
}

/** The price by which the user moves an order: a stop's trigger, else the limit. 0 without one. */
export function movablePriceOf({ orderType, lmtPrice, auxPrice }: BrokerOrder): number {
  const isStop = readOrderType(orderType) === 'stop';
  return (isStop ? auxPrice || lmtPrice : lmtPrice || auxPrice) || 0;
}

/**
 * Hands an order to the ticket, at the price that it has or at another. Null for an order that can
 * only be changed where it was placed, such as a trailing stop.
 */
export function toEditRequest(
  order: BrokerOrder,
  newPrice = movablePriceOf(order),
): OrderEditRequest | null {
  const { orderId, symbol, action, totalQuantity: quantity } = order;
  const orderType = readOrderType(order.orderType);
  if (!orderType) return null;
  const prices = { newPrice: roundOrderPrice(newPrice), originalPrice: movablePriceOf(order) };
  return { orderId, symbol, action, orderType, quantity, ...prices };
}
