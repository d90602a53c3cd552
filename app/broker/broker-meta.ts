import type { BrokerId, BrokerMeta } from '../shared/broker-records';
import type { BrokerConfig } from './types';

/** Whose answer it is, and whether real money is behind it, as the settings of the moment say. */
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
