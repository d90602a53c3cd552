/** Ties the day's orders and fills to the Python strategies' signals that they came from. */
import type { BrokerExecution, BrokerOrder, DailyTradesSnapshot } from './broker-records';
import { readSignalReference, type StrategySignal } from './python-strategy-signals';

type Trades = Pick<DailyTradesSnapshot, 'openOrders' | 'completedOrders' | 'executions'>;

/** What one order has filled today. */
export interface SignalFill {
  orderId: string;
  symbol: string;
  signal: StrategySignal;
  /** Below 0 when sold. */
  quantity: number;
}

/** The order's own reference names its signal, or that of its entry does: Alpaca's exits have none. */
export function createSignalFinder(
  { openOrders, completedOrders }: Omit<Trades, 'executions'>,
  signals: StrategySignal[],
) {
  const signalsById = new Map(signals.map((signal) => [signal.id, signal]));
  const orders = new Map(
    [...openOrders, ...completedOrders].map((order) => [String(order.orderId), order]),
  );
  return ({ orderId, orderRef }: BrokerOrder | BrokerExecution): StrategySignal | undefined => {
    const order = orders.get(String(orderId));
    const entry = orders.get(String(order?.parentId));
    return [orderRef, order?.clientOrderId, entry?.orderRef, entry?.clientOrderId]
      .map((reference) => signalsById.get(readSignalReference(reference).signalId ?? ''))
      .find((signal) => signal !== undefined);
  };
}

/** One record for each order of a signal. */
export function listSignalFills(trades: Trades, signals: StrategySignal[]): SignalFill[] {
  const findSignal = createSignalFinder(trades, signals);
  const fills = new Map<string, SignalFill>();
  for (const execution of trades.executions) {
    const signal = findSignal(execution);
    if (!signal) continue;
    const { symbol, action } = execution;
    const orderId = String(execution.orderId);
    const quantity = action === 'SELL' ? -execution.quantity : execution.quantity;
    const earlier = fills.get(orderId)?.quantity ?? 0;
    fills.set(orderId, { orderId, symbol, signal, quantity: earlier + quantity });
  }
  return [...fills.values()];
}
