import type { BrokerId } from '../shared/broker-records';

interface BrokerCatalogEntry {
  id: BrokerId;
  label: string;
  /** The settings that must not be empty. */
  requires: readonly string[];
  capabilities: readonly string[];
}

const trading = ['account', 'positions', 'orders', 'manual-orders', 'cancel', 'modify'];

/** The brokers that `BROKER_PROFILE` can name. */
export const BROKER_CATALOG: Readonly<Record<BrokerId, BrokerCatalogEntry>> = Object.freeze({
  ib: { id: 'ib', label: 'Interactive Brokers', requires: ['IB_PORT'], capabilities: trading },
  alpaca: {
    id: 'alpaca',
    label: 'Alpaca',
    requires: ['ALPACA_API_KEY_ID', 'ALPACA_API_SECRET_KEY'],
    capabilities: trading,
  },
  simulation: {
    id: 'simulation',
    label: 'Simulation Demo Account',
    requires: [],
    capabilities: [...trading, 'history', 'reset'],
  },
});
