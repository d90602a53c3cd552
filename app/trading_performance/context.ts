import type { BrokerRouter } from '../broker';
import {
  STORE_NAMES,
  type LocalTrades,
  type LocalTradeStore,
  type TradePeriod,
} from '../local_trade_store_service';
import type { BrokerId } from '../shared/broker-records';
import type { TradeSyncResult } from '../shared/trading-performance';

interface ActiveBroker {
  broker: BrokerId;
  brokerLabel: string;
}

/** A broker whose trades are kept on this computer. */
export interface KnownTrades extends ActiveBroker {
  unsupported?: undefined;
  /** Where the trades are, as replies tell it. */
  origin: {
    source: string;
    storagePath: string;
    /** The activity report that an empty store is filled from; null for other brokers than IB. */
    csvPath: string | null;
  };
  /** Fetches the newest trades. */
  sync: () => Promise<TradeSyncResult>;
  /** The same, unless they were fetched a moment ago. Never fails. */
  bestEffortSync: () => Promise<TradeSyncResult>;
  loadTrades: (period?: TradePeriod) => Promise<LocalTrades>;
}

interface UnknownTrades extends ActiveBroker {
  unsupported: true;
  error: string;
  loadTrades?: undefined;
}

/** Where the trades of the active broker are. */
export type TradingPerformanceContext = KnownTrades | UnknownTrades;

export interface TradingPerformanceContextOptions {
  brokers: Pick<BrokerRouter, 'providerStatus'>;
  store: LocalTradeStore;
}

/** What it answers holds for one request: the user may change the broker at any time. */
export function createTradingPerformanceContext({
  brokers,
  store,
}: TradingPerformanceContextOptions): () => TradingPerformanceContext {
  return () => {
    const { activeBroker: broker, providers } = brokers.providerStatus();
    const brokerLabel = providers.find(({ id }) => id === broker)?.brokerLabel ?? broker;
    if (broker === 'alpaca') {
      const error = 'Trading performance is currently available for IB and Simulation only.';
      return { broker, brokerLabel, unsupported: true, error };
    }
    const origin = { source: STORE_NAMES[broker], storagePath: store.localTradeStoreRoot };
    const loadTrades = (period?: TradePeriod) => store.loadLocalTrades(broker, period);
    if (broker === 'ib') {
      return {
        broker,
        brokerLabel,
        origin: { ...origin, csvPath: store.resolveFlexCsvPath() },
        sync: () => store.syncLocalTradesFromIB({ force: true }),
        bestEffortSync: () => store.bestEffortSyncLocalTrades(),
        loadTrades,
      };
    }
    // The demo account brings its fills to the store itself.
    const reason = 'simulation_uses_local_ledger';
    const skipped = { success: true, skipped: true, reason, ...origin, updatedAt: null };
    const sync = () => Promise.resolve(skipped);
    return {
      broker,
      brokerLabel,
      origin: { ...origin, csvPath: null },
      sync,
      bestEffortSync: sync,
      loadTrades,
    };
  };
}
