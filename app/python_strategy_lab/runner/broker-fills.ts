/** Reads the broker's orders and fills as one kind of record. */
import type { BrokerExecution, BrokerOrder, OrderAction } from '../../shared/broker-records';
import { canonicalSymbol } from '../../shared/symbols';
import { readText, toMilliseconds } from '../../shared/value-readers';
import { positiveOr } from '../numbers';

/** What one order has filled. */
export interface OrderFill {
  orderId: string;
  symbol: string;
  action: OrderAction;
  quantity: number;
  price: number | null;
  time: string | null;
  reference: string;
  role: string;
}

export interface AggregatedExecution extends OrderFill {
  /** Opening fills have none at most brokers. */
  hasRealizedPnL: boolean;
}

export const timeMsOf = ({ time }: OrderFill) => toMilliseconds(time) ?? 0;

export function orderIdOf(order: BrokerOrder): string {
  return readText(order.orderId ?? order.brokerOrderId);
}

export function isFilledBrokerOrder({ status, remaining, filled }: BrokerOrder): boolean {
  return status.trim().toLowerCase() === 'filled' || (remaining === 0 && filled > 0);
}

const firstPositive = (...values: unknown[]) =>
  values.map((value) => positiveOr(value, null)).find((value) => value !== null) ?? null;

export function fillOfOrder(order: BrokerOrder): OrderFill {
  return {
    orderId: orderIdOf(order),
    symbol: order.symbol,
    action: order.action,
    quantity: firstPositive(order.filled, order.totalQuantity) ?? 0,
    price: firstPositive(order.avgFillPrice, order.lmtPrice, order.auxPrice),
    time: order.execTime || order.orderTime,
    reference: order.orderRef || order.clientOrderId || '',
    role: order.role,
  };
}

/** One record for each order, at its average price and the time of its last fill. Oldest first. */
export function aggregateBrokerExecutions(executions: BrokerExecution[]): AggregatedExecution[] {
  const byOrder = new Map<string, AggregatedExecution & { price: number }>();
  for (const execution of executions) {
    const { symbol, action, quantity, execTime } = execution;
    const orderId = readText(execution.orderId);
    // `avgPrice` is the running average of the whole order, which must not be averaged again.
    const price = firstPositive(execution.price, execution.avgPrice);
    if (!orderId || !symbol || !(quantity > 0) || price === null) continue;
    const key = [orderId, canonicalSymbol(symbol), action].join('|');
    const sum = byOrder.get(key) ?? {
      orderId,
      symbol,
      action,
      quantity: 0,
      price,
      time: execTime,
      reference: '',
      role: '',
      hasRealizedPnL: false,
    };
    sum.quantity += quantity;
    sum.price += ((price - sum.price) * quantity) / sum.quantity;
    if ((toMilliseconds(execTime) ?? 0) > timeMsOf(sum)) sum.time = execTime;
    sum.reference ||= execution.orderRef ?? '';
    sum.hasRealizedPnL ||= typeof execution.realizedPnL === 'number';
    byOrder.set(key, sum);
  }
  return [...byOrder.values()].sort((first, second) => timeMsOf(first) - timeMsOf(second));
}

export function brokerExitReason({ role, reference }: OrderFill): string {
  // The random letters of a signal's id may spell "tp" or "sl".
  const words = reference.toLowerCase().replace(/sig_\d+_[a-z0-9]+/, '');
  if (role.includes('take') || words.includes('tp')) return 'broker_take_profit';
  return role.includes('stop') || /sl|breakeven/.test(words) ? 'broker_stop_loss' : 'broker_exit';
}
