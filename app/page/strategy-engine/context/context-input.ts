import type { BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { Instant } from '../../../shared/value-readers';

/** The live fields of a watchlist row. */
export interface WatchItemSnapshot {
  lastPrice?: number | null;
  previousClose?: number | null;
  change?: number | null;
  changePercent?: number | null;
  volume?: number | null;
  lastUpdate?: string | null;
  realtimeSource?: string | null;
  marketDataProvider?: string | null;
  marketDataMode?: string | null;
  marketDataDelay?: number | null;
  /** Such as `streaming` or `idle`. */
  status?: string | null;
}

/** What the page knows of one symbol. Bars are listed oldest first. */
export interface SymbolInput {
  symbol: string;
  /** The size of the signal bars. */
  chartBarSize: string;
  signalBars: MarketBar[];
  /** Further bars by their size. */
  barSeries?: Record<string, MarketBar[]>;
  /** Why the bars of other sizes aren't among them yet. */
  missingBars?: Record<string, string>;
  /** Cuts every list to its newest bars; all of them when absent. */
  maxRecentBars?: number;
  watchItem?: WatchItemSnapshot | null;
  lastRealtimeUpdate?: string | null;
}

export interface StrategyContextInput extends SymbolInput {
  /** The present when absent. */
  now?: Instant;
  params?: Record<string, unknown>;
  /** Other symbols that strategies read, by name. */
  contextSymbols?: Record<string, Partial<SymbolInput>>;
  position?: BrokerPosition | null;
  openOrders?: BrokerOrder[];
  portfolioSnapshot?: StrategyContext['account'] | null;
  /** Leaves `recentBarsCsv` empty. */
  skipCsv?: boolean;
}
