import type { BrokerExecution } from '../../shared/broker-records';
import { toSignalReference, type StrategySignal } from '../../shared/python-strategy-signals';
import type { AccountReading } from '../../shared/python-strategy-feeds';
import { modelAccountId, type RunnerPosition } from '../../strategy-shares';

/** Returns an account in which a signal has just been filled at its price. */
export function modelAccount(signal: StrategySignal, position: RunnerPosition): AccountReading {
  const { id, strategyId, symbol, side, price, quantity, createdAt } = signal;
  const held = position.side === 'short' ? -position.quantity : position.quantity;
  const fill = {
    orderId: id,
    orderRef: toSignalReference(id),
    symbol,
    action: side === 'sell' ? 'SELL' : 'BUY',
    price,
    quantity,
    execTime: createdAt,
  } as BrokerExecution;
  const change = side === 'sell' ? -quantity! : quantity!;
  return {
    accountId: modelAccountId(strategyId),
    positions: [{ symbol: symbol!, position: held + change, averageCost: null }],
    trades: { broker: 'simulation', openOrders: [], completedOrders: [], executions: [fill] },
  };
}
