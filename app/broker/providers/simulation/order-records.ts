/** Converts the account's orders to the format that all brokers share. */
import type { BrokerOrder, DailyTradesSnapshot, OrderAction } from '../../../shared/broker-records';
import { orderTypeLabels, type OrderSide } from '../../../shared/manual-orders';
import { dateOf, type SimulationOrder, type SimulationState } from './state';

export const actions: Record<OrderSide, OrderAction> = { buy: 'BUY', sell: 'SELL' };

export function isOpen({ status }: SimulationOrder): boolean {
  return status === 'Submitted' || status === 'Held';
}

export function toBrokerOrder(order: SimulationOrder): BrokerOrder {
  return {
    orderId: order.orderId,
    brokerOrderId: order.orderId,
    clientOrderId: order.clientOrderId,
    symbol: order.symbol,
    action: actions[order.side],
    orderType: orderTypeLabels[order.orderType],
    totalQuantity: order.quantity,
    lmtPrice: order.limitPrice,
    auxPrice: order.stopPrice,
    status: order.status,
    filled: order.filled,
    remaining: order.quantity - order.filled,
    avgFillPrice: order.avgFillPrice,
    parentId: order.parentId,
    tif: order.tif,
    outsideRth: order.outsideRth,
    permId: null,
    orderRef: order.orderRef,
    execTime: order.filledAt,
    orderTime: order.createdAt,
    orderClass: order.orderClass,
    role: order.role,
  };
}

/** Returns all open orders, and the completed orders and fills of the given date. */
export function listDailyTrades({ orders, executions }: SimulationState, date: string) {
  const openOrders = orders.filter(isOpen).map(toBrokerOrder);
  const completedOrders = orders
    .filter((order) => !isOpen(order) && dateOf(order.updatedAt) === date)
    .map(toBrokerOrder);
  return {
    openOrders,
    openCount: openOrders.length,
    completedOrders,
    completedCount: completedOrders.length,
    executions: executions.filter(({ execTime }) => dateOf(execTime) === date),
  } satisfies Partial<DailyTradesSnapshot>;
}
