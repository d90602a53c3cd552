import type { BrokerId, BrokerMeta } from '../shared/broker-records';
import type { BrokerConfig } from './types';

const labels: Readonly<Record<BrokerId, (paper: boolean) => string>> = {
  ib: () => 'Interactive Brokers',
  alpaca: (paper) => (paper ? 'Alpaca Paper' : 'Alpaca Live'),
  simulation: () => 'Simulation Demo',
};

/** Returns the broker's id, label and trading mode (paper or live) under the current settings. */
export function readBrokerMeta(id: BrokerId, config: BrokerConfig): BrokerMeta {
  const { tradingMode, paper } =
    id === 'simulation' ? { tradingMode: id, paper: true } : config[id];
  return { broker: id, brokerLabel: labels[id](paper), tradingMode, paper };
}
