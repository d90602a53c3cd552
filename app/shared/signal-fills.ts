/** Links the day's orders and fills to the Python strategy signals that caused them. */
import type { BrokerOrder, DailyTradesSnapshot } from './broker-records';
import { readSignalReference, type StrategySignal } from './python-strategy-signals';

/**
 * Returns the signal id from the order's own reference, or from that of its entry, because Alpaca's
 * exits have none.
 */
export function createSignalFinder(
  { openOrders, completedOrders }: Pick<DailyTradesSnapshot, 'openOrders' | 'completedOrders'>,
  signals: StrategySignal[],
) {
  const signalsById = new Map(signals.map((signal) => [signal.id, signal]));
  const orders = new Map(
    [...openOrders, ...completedOrders].map((order) => [String(order.orderId), order]),
  );
  return ({
    orderId,
    orderRef,
  }: Pick<BrokerOrder, 'orderId' | 'orderRef'>): StrategySignal | undefined => {
    const order = orders.get(String(orderId));
    const entry = orders.get(String(order?.parentId));
    return [orderRef, order?.clientOrderId, entry?.orderRef, entry?.clientOrderId]
      .map((reference) => signalsById.get(readSignalReference(reference).signalId ?? ''))
      .find((signal) => signal !== undefined);
  };
}
