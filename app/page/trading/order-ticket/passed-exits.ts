import type { BrokerOrder } from '../../../shared/broker-records';
import type { OrderEditRequest } from '../types';
import { movablePriceOf } from '../working-orders';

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
