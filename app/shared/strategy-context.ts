import type {
  BrokerExecution,
  BrokerOrder,
  BrokerPosition,
  DailyTradesSnapshot,
} from './broker-records';
import type { CodedText } from './coded-texts';
import type { MarketBar } from './market-bars';
import type { StrategyAccount } from './strategy-executions';

/** When a strategy runs, as resolved for one moment. Times are Eastern Time. */
export interface StrategySchedule {
  mode: 'continuous' | 'scheduled';
  timezone: string;
  /** YYYY-MM-DD. */
  dateEt: string;
  currentTimeEt: string;
  /** Seconds since midnight. */
  currentSecondsEt: number | null;
  currentTrigger: StrategyTriggerMoment | null;
  currentTriggerKey: string | null;
  isTriggerWindow: boolean;
  activePhase: string | null;
  activePhaseKey: string;
  shouldEvaluate: boolean;
  reason: string;
}

export interface StrategyTriggerMoment {
  key: string;
  /** H:MM or H:MM:SS. */
  at: string;
  windowSeconds: number;
  secondsSince: number;
  secondsUntil: number;
  [field: string]: unknown;
}

export interface StrategySymbolSnapshot {
  lastPrice: number | null;
  previousClose: number | null;
  change: number | null;
  changePercent: number | null;
  volume: number | null;
  lastUpdate: string | null;
  lastUpdateEt: string | null;
  status: string | null;
}

/** Indicators from the daily bars. Distances are percentages. */
export interface DailyIndicatorSummary {
  barsAvailable: number;
  lastClose: number | null;
  sma20: number | null;
  sma50: number | null;
  sma200: number | null;
  ema20: number | null;
  ema50: number | null;
  rsi14: number | null;
  atr14: number | null;
  high52w: number | null;
  low52w: number | null;
  distanceTo52wHighPct: number | null;
  distanceTo52wLowPct: number | null;
  roc20Pct: number | null;
}

/** Bars by bar size, oldest first. */
export type StrategyBarSeries = Record<string, MarketBar[]>;

interface SymbolFigures {
  latestBar: MarketBar | null;
  recentBars: MarketBar[];
  bars: MarketBar[];
  barSeries: StrategyBarSeries;
  /**
   * By bar size, the reason why its history isn't loaded yet. Such bars are missing from
   * `barSeries`.
   */
  missingBars: Record<string, CodedText>;
  price: number | null;
  currentPrice: number | null;
  lastPrice: number | null;
  close: number | null;
  previousClose: number | null;
  symbolSnapshot: StrategySymbolSnapshot;
  daily?: DailyIndicatorSummary;
}

export interface StrategySymbolContext extends SymbolFigures {
  symbol: string;
}

/** Brokers use different names for the entry price, so all of them are set. */
export interface StrategyPosition extends BrokerPosition {
  averageEntryPrice?: number | null;
  avgEntryPrice?: number | null;
  averagePrice?: number | null;
  entryPrice?: number | null;
}

/**
 * One symbol at one moment, as a strategy sees it. Times are ISO 8601 texts; names that end in
 * `Et` hold Eastern Time as "YYYY-MM-DD HH:MM:SS ET". Distances and gaps are percentages.
 */
export interface StrategyContext extends SymbolFigures {
  symbol: string;
  /** A table of the recent bars with their indicators. Empty if it wasn't requested. */
  recentBarsCsv: string;
  priorClose: number | null;
  previousRegularSessionClose: number | null;
  priorRegularSessionClose: number | null;
  vwap: number | null;
  sessionVwap: number | null;
  symbols: Record<string, StrategySymbolContext>;
  barsBySymbol: Record<string, StrategyBarSeries>;
  symbolBars: Record<string, StrategyBarSeries>;
  nowEt: string;
  timestamp: string;
  time: string;
  barTime: string;
  session: {
    phase: string;
    timeBucket: string;
    chartBarSize: string;
    signalBarsCount: number;
    lastRealtimeUpdate: string | null;
    lastRealtimeUpdateEt: string | null;
    currentEtTime: string;
    /** Whether the regular session is open. For crypto pairs it always is. */
    isOpen: boolean;
    minutesSinceOpen: number | null;
    minutesUntilClose: number | null;
    premarketHigh: number | null;
    premarketLow: number | null;
    sessionHigh: number | null;
    sessionLow: number | null;
    openingRange5High: number | null;
    openingRange5Low: number | null;
    openingRange15High: number | null;
    openingRange15Low: number | null;
  };
  indicators: {
    vwap: number | null;
    distanceToVwapPct: number | null;
    ema9: number | null;
    ema20: number | null;
    ema50: number | null;
    distanceToEma9Pct: number | null;
    distanceToEma20Pct: number | null;
    distanceToEma50Pct: number | null;
    ema9Vs20Pct: number | null;
    ema20Vs50Pct: number | null;
    rsi14: number | null;
    atr14: number | null;
    atrPct: number | null;
    averageVolume20: number | null;
    volumeRatio20: number | null;
    averageRange20Pct: number | null;
    realizedVolatility10Pct: number | null;
  };
  priceLevels: {
    gapPercent: number | null;
    distanceToPreviousClosePct: number | null;
    distanceToPremarketHighPct: number | null;
    distanceToPremarketLowPct: number | null;
    distanceToSessionHighPct: number | null;
    distanceToSessionLowPct: number | null;
    distanceToOpeningRange5HighPct: number | null;
    distanceToOpeningRange5LowPct: number | null;
    distanceToOpeningRange15HighPct: number | null;
    distanceToOpeningRange15LowPct: number | null;
  };
  realtime: {
    price: number | null;
    updatedAt: string | null;
    updatedAtEt: string | null;
    volume: number | null;
    change: number | null;
    changePercent: number | null;
    source: string;
    provider: string | null;
    dataMode: string | null;
    dataDelay: number | null;
    isStreaming: boolean;
  };
  /**
   * `failed` if the account couldn't be read last time: its position may be missing or outdated. `outdated`
   * after an absence, until it is read again. `none` without any broker.
   */
  accountStatus: 'loading' | 'failed' | 'outdated' | 'loaded' | 'none';
  /** Whose position, orders and totals these are. Null while unknown. */
  accountName: StrategyAccount | null;
  /** The account's, whoever has bought it. */
  position: StrategyPosition | null;
  /** What the strategy's own orders have opened and not closed. */
  ownPosition: StrategyPosition | null;
  openOrders: BrokerOrder[] | null;
  /** Today's, which the position includes. Null while unknown. */
  fills: readonly BrokerExecution[] | null;
  /** What each strategy holds of the symbol. Missing while it loads, null if it can't be told. */
  strategyShares: DailyTradesSnapshot['strategyShares'];
  account: {
    netLiquidation: number | null;
    buyingPower: number | null;
    cashBalance: number | null;
    availableFunds: number | null;
    excessLiquidity: number | null;
    dailyPnL: number | null;
    baseCurrency: string | null;
    /** The value of a dollar in the base currency; null if unknown. */
    dollarRate: number | null;
    /** How far this computer's clock is ahead of the broker's. */
    clockAheadSeconds?: number | null;
  };
  /** The strategy's parameters by key, available under two names. */
  params: Record<string, unknown>;
  parameters: Record<string, unknown>;
  schedule: StrategySchedule;
  runtime: {
    generatedAt: string;
    generatedAtEt: string;
    marketTimeZone: string;
    isRealtime: boolean;
    maxRecentBars: number;
    loadedBarSizes: string[];
  };
}
