import type { BrokerId } from './broker-records';

/** A trade in the local store; the fills of one order are merged. Missing numbers count as 0. */
export interface TradeRecord {
  tradeId: string;
  ibOrderId?: string | null;
  symbol: string;
  side: 'BUY' | 'SELL';
  /** YYYY-MM-DD in Eastern Time. */
  tradeDate: string;
  /** Negative for a sale. */
  quantity: number;
  absQuantity: number;
  price: number;
  /** The value of a quantity of 1 at a price of 1, unless that is 1. */
  multiplier?: number;
  /** Nobody saw the fill: the price is that of its order. */
  isEstimated?: boolean;
  /** Negative for a cost. */
  commission: number;
  /** Net of commission. */
  realizedPnl: number;
  dateTime: string;
  isoTime: string | null;
  /** Epoch milliseconds. */
  timestamp: number | null;
  fillCount?: number;
  /** Merged fills only: their absolute total quantity, and the times of the first and last. */
  totalAbsQuantity?: number;
  firstTimestamp?: number | null;
  lastTimestamp?: number | null;
  firstFillTime?: string;
  lastFillTime?: string;
}

/** A trade in the day's sequence, with running totals. */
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
  /** Epoch milliseconds. */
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
  /** The legacy CSV report; null for brokers other than Interactive Brokers. */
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

/** Averages are 0 when there are no trades to divide by. */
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
