import type { BrokerOrder } from '../../shared/broker-records';
import { ORDER_TYPES, orderTypeLabels, type OrderType } from '../../shared/manual-orders';
import { roundOrderPrice } from './order-prices';
import type { OrderEditRequest } from './types';

/** Maps a broker's order type to the ticket's; null if the ticket doesn't support it. */
function readOrderType(label: string): OrderType | null {
  // A stop order without a limit can only come from the broker's own platform.
  if (label === 'STP') return 'stop';
  return ORDER_TYPES.find((type) => orderTypeLabels[type] === label) ?? null;
}

/** The price that the user can modify: a stop's trigger, else the limit. 0 if there is none. */
export function movablePriceOf({ orderType, lmtPrice, auxPrice }: BrokerOrder): number {
  const isStop = readOrderType(orderType) === 'stop';
  return (isStop ? auxPrice || lmtPrice : lmtPrice || auxPrice) || 0;
}

/**
 * Builds an edit request, at the current price by default. Null for orders that can only be changed
 * where they were placed, such as trailing stops and orders for options.
 */
export function toEditRequest(
  order: BrokerOrder,
  newPrice = movablePriceOf(order),
): OrderEditRequest | null {
  const { orderId, symbol, action, totalQuantity: quantity } = order;
  const orderType = readOrderType(order.orderType);
  if (!orderType || order.instrument) return null;
  const prices = { newPrice: roundOrderPrice(newPrice), originalPrice: movablePriceOf(order) };
  return { orderId, symbol, action, orderType, quantity, ...prices };
}

/** Returns the exits of a waiting entry that don't fit its new price, such as a stop above a buy. */
export function findPassedExits(
  openOrders: BrokerOrder[],
  { orderId, action }: Pick<OrderEditRequest, 'orderId' | 'action'>,
  entryPrice: number,
): BrokerOrder[] {
  return openOrders.filter((order) => {
    const price = movablePriceOf(order);
    if (order.parentId !== orderId || !price) return false;
    const isAbove = price >= entryPrice;
    return order.role === 'stop-loss'
      ? isAbove === (action === 'BUY')
      : isAbove !== (action === 'BUY');
  });
}
