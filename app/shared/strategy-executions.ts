import type { FailedOutcome } from './api';
import type { AccountName } from './broker-records';
import type { CodedText } from './coded-texts';
import type { ManualOrderReply, ManualOrderRequest } from './manual-orders';

/** The order that results from a match, in the form of a manual order. */
export interface StrategyOrderIntent extends ManualOrderRequest {
  /** `entry`, `exit`, or the strategy's own word. */
  intent: string;
  /** The cash amount from which the strategy computed the quantity. */
  positionCash?: number | null;
}

export type StrategyExecutionStatus =
  | 'pending_manual'
  | 'submitting'
  | 'live_submitted'
  | 'paper_submitted'
  | 'alert_only'
  | 'error'
  | 'expired'
  | 'rejected'
  | 'handled';

/** The account that a strategy's order is meant for. */
export interface StrategyAccount extends AccountName {
  brokerLabel: string;
}

/** The outcome of one match of a strategy. */
export interface StrategyExecutionRecord {
  /** Same value as `executionKey`. */
  id: string;
  executionKey: string;
  /** Identifies the evaluation; each leads to at most one order a day. */
  evaluationKey: string;
  strategyId: string;
  strategyName: string;
  /** `rulesOf` the strategy when it matched. Missing in older records. */
  strategyRules?: string;
  /** The strategy has noted that it has asked, so it won't ask for this order again. */
  asksOnce?: boolean;
  /** The user has approved the order. */
  isApproved?: boolean;
  symbol: string;
  /** ISO 8601 UTC. */
  createdAt: string;
  /** Of a stop-loss whose card has followed the price since: when the user was first asked. */
  firstAskedAt?: string;
  /** The account and the symbol's position when the strategy matched. Null in older records. */
  account: StrategyAccount | null;
  position: {
    quantity: number;
    averageCost: number | null;
    /** For an exit: how much of it the strategy itself held. */
    ownQuantity?: number;
    /** For an exit: what each order had filled by then, from `sumFillsByOrder`. */
    fills?: Readonly<Record<string, number>>;
  } | null;
  status: StrategyExecutionStatus;
  summary: string;
  payload: StrategyOrderIntent;
  response: ManualOrderReply | null;
  /** The error, or for an accepted order a warning, such as a rejected exit. */
  error: string | null;
  /** The sentences of `error`, for the user's language. */
  reasons?: readonly CodedText[];
  /** For the status `error`: `notSent` never reached the broker. */
  outcome?: FailedOutcome;
  /** No order stands after its `submitting` line was written, so that line doesn't count. */
  isWithdrawn?: boolean;
  /** The page asks the server again for this exit until the close. */
  isRetried?: boolean;
  /** The user has rejected the order. Since then, the strategy has no longer asked for it, so it may ask again. */
  mayComeAgain?: boolean;
}

/** One line of the server's log. An execution has one for each change of its status. */
export interface StrategyExecutionLogEntry extends Partial<StrategyExecutionRecord> {
  strategyId: string;
  serverReceivedAt: string;
  // Set once the trade is closed.
  exitPrice?: number;
  pnl?: number;
  closedAt?: string;
  closedStatus?: 'closed';
}

export interface StrategyExecutionListReply {
  success: true;
  executions: StrategyExecutionLogEntry[];
  /** The number of matching entries, before the limit. Only the newest 10,000 are counted. */
  total: number;
}

/** The performance of one strategy, computed from the log. Amounts are rounded to two decimals. */
export interface ClientStrategyPerformance {
  strategyId: string;
  strategyName: string;
  totalSignals: number;
  submitted: number;
  liveSubmitted: number;
  paperSubmitted: number;
  rejected: number;
  errors: number;
  symbols: string[];
  firstSignal: string | null;
  lastSignal: string | null;
  closedTrades: number;
  wins: number;
  losses: number;
  /** A fraction, null without trades. */
  winRate: number | null;
  totalPnl: number;
  grossProfit: number;
  grossLoss: number;
  avgWin: number | null;
  avgLoss: number | null;
  profitFactor: number | null;
  /** Per trade, not annualised. */
  sharpeRatio: number | null;
  expectancy: number | null;
  trades: {
    pnl: number;
    symbol: string;
    side: string | null;
    createdAt: string;
    closedAt: string | null;
    entryPrice: number | null;
    exitPrice: number | null;
    quantity: number;
  }[];
}

export interface StrategyExecutionPerformanceReply {
  success: true;
  performance: ClientStrategyPerformance[];
  totalExecutions: number;
}
