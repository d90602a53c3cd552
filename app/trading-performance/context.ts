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

/** A broker whose trades are stored locally. */
export interface KnownTrades extends ActiveBroker {
  unsupported?: undefined;
  /** Where the trades are stored, as included in replies. */
  origin: {
    source: string;
    storagePath: string;
    /** IB's activity report, which fills an empty store; null for other brokers. */
    csvPath: string | null;
  };
  /** Fetches the newest trades. */
  sync: () => Promise<TradeSyncResult>;
  /** Like `sync`, but skipped if the last one is recent. Never fails. */
  bestEffortSync: () => Promise<TradeSyncResult>;
  loadTrades: (period?: TradePeriod) => Promise<LocalTrades>;
}

interface UnknownTrades extends ActiveBroker {
  unsupported: true;
  error: string;
  loadTrades?: undefined;
}

/** The trade store of the active broker. */
export type TradingPerformanceContext = KnownTrades | UnknownTrades;

export interface TradingPerformanceContextOptions {
  brokers: Pick<BrokerRouter, 'providerStatus'>;
  store: LocalTradeStore;
}

/** Valid for one request, because the user may switch brokers at any time. */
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
    const isIb = broker === 'ib';
    const origin = { source: STORE_NAMES[broker], storagePath: store.localTradeStoreRoot };
    // The simulation writes its fills to the store itself.
    const reason = 'simulation_uses_local_ledger';
    const skip = async () => ({ success: true, skipped: true, reason, ...origin, updatedAt: null });
    return {
      broker,
      brokerLabel,
      origin: { ...origin, csvPath: isIb ? store.resolveFlexCsvPath() : null },
      sync: isIb ? () => store.syncLocalTradesFromIB({ force: true }) : skip,
      bestEffortSync: isIb ? () => store.bestEffortSyncLocalTrades() : skip,
      loadTrades: (period) => store.loadLocalTrades(broker, period),
    };
  };
}
