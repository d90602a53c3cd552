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
  /** Of one minute. */
  signalBars: MarketBar[];
  /** More bars, by bar size. */
  barSeries?: Record<string, MarketBar[]>;
  /** Why a bar size isn't loaded yet, by bar size. */
  missingBars?: Record<string, CodedText>;
  watchItem?: WatchItemSnapshot | null;
}

export interface StrategyContextInput extends SymbolInput {
  /** Defaults to the current time. */
  now?: Instant;
  /** Defaults to that of the row. */
  lastRealtimeUpdate?: string | null;
  /** That strategies read alongside. */
  otherSymbols?: readonly SymbolInput[];
  /** Defaults to `loaded`. */
  accountStatus?: StrategyContext['accountStatus'];
  position?: BrokerPosition | null;
  openOrders?: BrokerOrder[];
  fills?: readonly BrokerExecution[] | null;
  portfolioSnapshot?:
    | (Omit<StrategyContext['account'], 'dollarRate'> &
        Pick<AccountSnapshot, 'dollarRate'> &
        AccountSource)
    | null;
}
