import type { HistoricalBarsCache, HistoricalBarsCoverage } from './historical-bars';
import type { MarketBar } from './market-bars';
import type { MarketDataMode, MarketDataProviderId } from './market-data-providers';

/** The bars of one symbol on one trading day: the reply of GET `/api/trading-monitor/ohlc-data`. */
export interface OhlcData {
  success: true;
  symbol: string;
  /** YYYY-MM-DD in Eastern Time; null when no single day was asked for. */
  date: string | null;
  /** As served, which may differ from what was asked for. */
  barSize: string;
  /** As asked for; the bars are always those of the whole day. */
  duration: string;
  /** `aggregate` asks the user to choose a symbol and a day. */
  mode: 'live' | 'test' | 'aggregate';
  provider?: string | null;
  providerLabel?: string | null;
  dataMode?: MarketDataMode | null;
  /** Seconds. */
  dataDelay?: number | null;
  fallbackChain?: MarketDataProviderId[];
  /** Empty while the session hasn't begun. */
  data: MarketBar[];
  count: number;
  warnings?: string[];
  warning?: string;
  timestamp: string;
  /** Only on request, for debugging. */
  logs?: { cache: HistoricalBarsCache; coverage: HistoricalBarsCoverage };
}

export interface OhlcDataFailure {
  success: false;
  error: string;
  /** The reason. */
  details?: string;
  /** `UNSUPPORTED_SYMBOL` if there will never be bars of this symbol, or `PYTHON_MISSING`. */
  code?: string;
  symbol?: string;
  date?: string | null;
  data: [];
  count: 0;
  timestamp?: string;
}

export type OhlcDataReply = OhlcData | OhlcDataFailure;
