import type { BrokerOrder } from './broker-records';
import { readSignalId, type StrategySignal } from './python-strategy-signals';

/** Returns a function that finds the Python strategy's signal that has caused an order or a fill. */
export function createSignalFinder(signals: readonly StrategySignal[]) {
  const byId = new Map(signals.map((signal) => [signal.id, signal]));
  return ({ orderRef }: Pick<BrokerOrder, 'orderRef'>): StrategySignal | undefined =>
    byId.get(readSignalId(orderRef) ?? '');
}
