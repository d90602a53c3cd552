/** Links the day's orders and fills to the Python strategy signals that caused them. */
import type { BrokerOrder, DailyTradesSnapshot } from './broker-records';
import { readSignalReference, type StrategySignal } from './python-strategy-signals';
import { isSameSymbol } from './symbols';

type Trades = Pick<DailyTradesSnapshot, 'openOrders' | 'completedOrders' | 'executions'>;

/** What one order has filled today. */
export interface OwnedFill {
  orderId: string;
  /** Negative for a sale. */
  quantity: number;
  /** Of the latest fill. */
  time: string;
  /** Undefined for an order that wasn't caused by a signal. */
  signal: StrategySignal | undefined;
}

/**
 * Returns the signal id from the order's own reference, or from that of its entry, because Alpaca's
 * exits have none.
 */
export function createSignalFinder(
  { openOrders, completedOrders }: Omit<Trades, 'executions'>,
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

/** Returns one record for each order in the symbol. */
export function listOwnedFills(
  symbol: string,
  trades: Trades,
  signals: StrategySignal[],
): OwnedFill[] {
  const findSignal = createSignalFinder(trades, signals);
  const fills = new Map<string, OwnedFill>();
  for (const execution of trades.executions) {
    if (!isSameSymbol(execution.symbol, symbol)) continue;
    const orderId = String(execution.orderId);
    const time = execution.execTime;
    const known = fills.get(orderId);
    const fill = known ?? { orderId, quantity: 0, time, signal: findSignal(execution) };
    if (time > fill.time) fill.time = time;
    fill.quantity += execution.action === 'SELL' ? -execution.quantity : execution.quantity;
    fills.set(orderId, fill);
  }
  return [...fills.values()];
}
