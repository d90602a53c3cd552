/** Converts the account's orders to the format that all brokers share. */
import type {
  BrokerMeta,
  BrokerOrder,
  DailyTradesSnapshot,
  OrderAction,
} from '../../../shared/broker-records';
import { orderTypeLabels, type OrderSide } from '../../../shared/manual-orders';
import { dateOf, type SimulationOrder, type SimulationState } from './state';

export const actions: Record<OrderSide, OrderAction> = { buy: 'BUY', sell: 'SELL' };

/**
 * Counts a `Held` order as open, so it is listed and can be cancelled.
 */
export function isOpen({ status }: SimulationOrder): boolean {
  return status === 'Submitted' || status === 'Held';
}

/**
 * The shared names are added beside the order's own fields, except that `orderType` is replaced by
 * its label. `remaining` is derived: a quantity of 10 with 4 filled leaves 6.
 */
export const toBrokerOrder = (order: SimulationOrder): BrokerOrder => ({
  ...order,
  brokerOrderId: order.orderId,
  action: actions[order.side],
  orderType: orderTypeLabels[order.orderType],
  totalQuantity: order.quantity,
  lmtPrice: order.limitPrice,
  auxPrice: order.stopPrice,
  remaining: order.quantity - order.filled,
  permId: null,
  execTime: order.filledAt,
  orderTime: order.createdAt,
});

/** Returns all open orders, and the completed orders and fills of the given date. */
export function listDailyTrades(
  { orders, executions }: SimulationState,
  date: string,
): Omit<DailyTradesSnapshot, keyof BrokerMeta> {
  const openOrders = orders.filter(isOpen).map(toBrokerOrder);
  // An ended order is dated by its last change, so one placed yesterday and cancelled today is
  // listed today. Open orders are listed whatever their date.
  const completedOrders = orders
    .filter((order) => !isOpen(order) && dateOf(order.updatedAt) === date)
    .map(toBrokerOrder);
  return {
    success: true,
    openOrders,
    openCount: openOrders.length,
    completedOrders,
    completedCount: completedOrders.length,
    executions: executions.filter(({ execTime }) => dateOf(execTime) === date),
  };
}
