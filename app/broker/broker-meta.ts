import type { BrokerId, BrokerMeta } from '../shared/broker-records';
import type { BrokerConfig } from './types';

/** Returns the broker's id, label and trading mode (paper or live) under the current settings. */
export function readBrokerMeta(id: BrokerId, config: BrokerConfig): BrokerMeta {
  switch (id) {
    case 'simulation':
      return {
        broker: id,
        brokerLabel: 'Simulation Demo',
        tradingMode: 'simulation',
        paper: true,
      };
    case 'alpaca': {
      const { tradingMode, paper } = config.alpaca;
      return {
        broker: id,
        brokerLabel: paper ? 'Alpaca Paper' : 'Alpaca Live',
        tradingMode,
        paper,
      };
    }
    case 'ib': {
      const { tradingMode, paper } = config.ib;
      return { broker: id, brokerLabel: 'Interactive Brokers', tradingMode, paper };
    }
  }
}
