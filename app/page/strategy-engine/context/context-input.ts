import type {
  AccountSnapshot,
  BrokerExecution,
  BrokerOrder,
  BrokerPosition,
} from '../../../shared/broker-records';
import type { CodedText } from '../../../shared/coded-texts';
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { Instant } from '../../../shared/value-readers';
import type { AccountSource } from '../strategy-account';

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
  /** `streaming` or `idle`, for example. */
  status?: string | null;
}

/** What the page knows about a symbol. Bars are sorted oldest first. */
export interface SymbolInput {
  symbol: string;
  /** Bar size of `signalBars`. */
  chartBarSize: string;
  signalBars: MarketBar[];
  /** More bars, by bar size. */
  barSeries?: Record<string, MarketBar[]>;
  /** Why a bar size isn't loaded yet, by bar size. */
  missingBars?: Record<string, CodedText>;
  /** Limits every list to its newest bars. Unlimited by default. */
  maxRecentBars?: number;
  watchItem?: WatchItemSnapshot | null;
  lastRealtimeUpdate?: string | null;
}

export interface StrategyContextInput extends SymbolInput {
  /** Defaults to the current time. */
  now?: Instant;
  params?: Record<string, unknown>;
  /** Other symbols that strategies read, by symbol. */
  contextSymbols?: Record<string, Partial<SymbolInput>>;
  /** Defaults to `loaded`. */
  accountStatus?: StrategyContext['accountStatus'];
  position?: BrokerPosition | null;
  openOrders?: BrokerOrder[];
  fills?: readonly BrokerExecution[] | null;
  strategyShares?: StrategyContext['strategyShares'];
  portfolioSnapshot?:
    | (Omit<StrategyContext['account'], 'dollarRate'> &
        Pick<AccountSnapshot, 'dollarRate'> &
        AccountSource)
    | null;
  /** Leaves `recentBarsCsv` empty. */
  skipCsv?: boolean;
}
