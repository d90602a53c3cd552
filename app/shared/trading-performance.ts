import type { BrokerId } from './broker-records';

/** A trade of the local store; the fills of one order come as one. Missing numbers count as 0. */
export interface TradeRecord {
  tradeId: string;
  ibOrderId?: string | null;
  symbol: string;
  side: 'BUY' | 'SELL';
  /** YYYY-MM-DD in Eastern Time. */
  tradeDate: string;
  /** Signed: below 0 for a sale. */
  quantity: number;
  absQuantity: number;
  price: number;
  /** Below 0: a cost. */
  commission: number;
  /** With the commission taken off. */
  realizedPnl: number;
  dateTime: string;
  isoTime: string | null;
  /** Milliseconds since 1970. */
  timestamp: number | null;
  fillCount?: number;
  /** Of merged fills only: their sum without a sign, and when the first and the last came. */
  totalAbsQuantity?: number;
  firstTimestamp?: number | null;
  lastTimestamp?: number | null;
  firstFillTime?: string;
  lastFillTime?: string;
}

/** A trade in the order of the day, with what had come together by then. */
export interface DetailedTrade extends TradeRecord {
  positionAfter: number;
  netPnl: number;
  cumulativeRealized: number;
  cumulativeNet: number;
}

/** Rates are percentages. */
interface SymbolFigures {
  symbol: string;
  totalExecutions: number;
  buyExecutions: number;
  sellExecutions: number;
  totalVolume: number;
  realizedPnl: number;
  netPnl: number;
  commissions: number;
  winRate: number;
  avgTradePnl: number;
  bestTrade: number;
  worstTrade: number;
  grossProfit: number;
  grossLoss: number;
}

export interface SymbolMetrics extends SymbolFigures {
  wins: number;
  losses: number;
  maxPosition: number;
}

export interface DailySymbolSummary extends SymbolFigures {
  winningTrades: number;
  losingTrades: number;
  closingTrades: number;
  /** Milliseconds since 1970. */
  firstTimestamp: number | null;
  lastTimestamp: number | null;
  /** ISO 8601. */
  firstTradeTime: string | null;
  lastTradeTime: string | null;
}

export interface DayTotals {
  totalExecutions: number;
  buyExecutions: number;
  sellExecutions: number;
  totalVolume: number;
  commissions: number;
  realizedPnl: number;
  netPnl: number;
  grossProfit: number;
  grossLoss: number;
  winningTrades: number;
  losingTrades: number;
  winRate: number;
  avgTradePnl: number;
}

export interface CumulativePoint {
  /** ISO 8601. */
  time: string;
  realized: number;
  net: number;
}

export interface BenchmarkChange {
  date: string;
  symbol: string;
  label: string;
  changePct: number;
}

/** What became of bringing the store up to date. */
export interface TradeSyncResult {
  success: boolean;
  skipped?: boolean;
  reason?: string;
  error?: string;
  source?: string;
  storagePath?: string;
  updatedAt?: string | null;
  ibExecutionCount?: number;
  incoming?: number;
  accepted?: number;
  upserted?: number;
  total?: number;
  partitionsWritten?: number;
  legacyImport?: unknown;
}

interface PerformanceSource {
  broker: BrokerId;
  brokerLabel: string;
  /** The report of earlier versions; null outside Interactive Brokers. */
  csvPath: string | null;
}

export interface TradingPerformanceSyncReply extends TradeSyncResult, PerformanceSource {
  success: true;
}

interface PerformanceReport extends PerformanceSource {
  success: true;
  storagePath: string;
  source: string;
  updatedAt: string | null;
  sync: TradeSyncResult;
  warnings: string[];
}

/** The reply of GET `/api/trading-performance/summary`. "ALL" stands for all dates or symbols. */
export interface TradingPerformanceSummaryReply extends PerformanceReport {
  availableDates: string[];
  date: string | null;
  availableSymbols: string[];
  symbol: string | null;
  symbolSummary: SymbolMetrics | null;
  trades: DetailedTrade[];
  cumulativeSeries: CumulativePoint[];
  dayCumulativeSeries: CumulativePoint[];
  dayTotals: DayTotals;
  symbolOverview: DailySymbolSummary[];
  benchmarks: BenchmarkChange[];
  benchmarkSourceDate: string | null;
}

/** Averages are 0 where there is nothing to divide by. */
export interface TradeAggregate {
  netPnl: number;
  grossPnl: number;
  commissions: number;
  trades: number;
  aggregatedTrades: number;
  closingTrades: number;
  winningTrades: number;
  losingTrades: number;
  winRate: number;
  avgWinner: number;
  avgLoser: number;
  avgWinnerPerShare: number;
  avgLoserPerShare: number;
  avgTradePnl: number;
  riskPerTrade: number;
  riskPerShare: number;
  riskPercent: number;
  averagePositionSize: number;
  averagePositionShares: number;
  bestTrade: number;
  worstTrade: number;
}

/** The reply of GET `/api/trading-performance/monthly`. Months are YYYY-MM. */
export interface TradingPerformanceMonthlyReply extends PerformanceReport {
  month: string | null;
  monthLabel: string;
  availableMonths: string[];
  previousMonth: string | null;
  nextMonth: string | null;
  totals: TradeAggregate;
  daily: (TradeAggregate & { date: string })[];
}
