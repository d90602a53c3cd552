import type { CodedText } from './coded-texts';
import type { StrategyInfographic, StrategyInfographicReply } from './client-strategies';
import type { StrategySignal } from './python-strategy-signals';

/** How a strategy runs live. Clock times are Eastern Time. */
export interface StrategyDeployment {
  active: boolean;
  barSize: string;
  evaluateEverySecs: number;
  lookbackDays: number;
  /** Whether the deployment asked for these days, in place of the default for its bars. */
  isLookbackChosen: boolean;
  extendedHours: boolean;
  sessionStart: string;
  sessionEnd: string;
  /** Whether shares held before the deployment are excluded from the strategy's position. */
  ignoreOpenPosition: boolean;
  deployedAt: string;
  updatedAt: string;
}

/** The body of POST `/api/python-strategies/:id/deploy`. */
export type StrategyDeploymentRequest = Partial<
  Omit<
    StrategyDeployment,
    'active' | 'isLookbackChosen' | 'extendedHours' | 'deployedAt' | 'updatedAt'
  >
> & {
  /**
   * Of a start that has waited for the user: `updatedAt` of the deployment that it was proposed for, or empty if
   * there was none. No other is replaced.
   */
  revises?: string;
  /**
   * Where to work, as `toHoldingKey` begins. By default, an active strategy stays in its account, and any other
   * begins in the one that is open.
   */
  account?: string;
};

export interface ClosedTradeEntry {
  side: 'long' | 'short';
  entryPrice: number;
  exitPrice: number;
  quantity: number;
  pnl: number;
  reason: string;
  entryDate: string;
  exitDate: string;
  /** Of the entry. */
  signalId: string;
  /** Nobody saw the entry or the exit fill, so it counts at the price of its order. */
  isEstimated?: boolean;
}

/** The realized P&L of a deployment. */
export interface StrategyPerformanceView {
  trades: number;
  wins: number;
  losses: number;
  /** In percent. */
  winRate: number;
  totalPnl: number;
  avgPnl: number;
  avgWin: number;
  avgLoss: number;
  profitFactor: number | null;
  maxDrawdown: number;
  /** Some trade is. */
  isEstimated: boolean;
  firstTradeAt: string | null;
  lastTradeAt: string | null;
  /** Newest first. */
  recent: ClosedTradeEntry[];
}

export interface PythonStrategyMeta {
  id: string;
  name: string;
  symbol: string | null;
  barSize: string;
  params: Record<string, unknown>;
  description: string;
  status: string;
  createdAt: string;
  updatedAt: string;
  /** Set once it has been deployed. */
  deployment?: StrategyDeployment;
  infographic?: StrategyInfographic;
  /** Only in lists, while it is deployed. */
  performance?: StrategyPerformanceView;
  /** Only in lists: whether it holds shares, or an entry order may still fill. */
  hasExposure?: boolean;
  /** Only in lists: its symbol in the account in which it works, as `toHoldingKey` writes it. */
  heldIn?: string | null;
  /** Only in lists: what keeps it from its work. */
  problem?: CodedText | null;
  /** Only when a single strategy is requested. */
  code?: string;
}

/** The body of POST `/api/python-strategies`. Without an id, one is derived from the name. */
export interface PythonStrategySaveRequest {
  id?: string;
  name?: string;
  symbol?: string | null;
  barSize?: string;
  params?: Record<string, unknown>;
  description?: string;
  status?: string;
  code: string;
  /** Of a change that has waited for the user: the version that it was made for. No other is overwritten. */
  revises?: string;
}

export interface PythonStrategyListReply {
  success: true;
  strategies: PythonStrategyMeta[];
}

export interface PythonStrategyReply {
  success: true;
  strategy: PythonStrategyMeta;
}

export interface DeploymentListReply {
  success: true;
  deployments: PythonStrategyMeta[];
}

export interface StrategyActivityReply {
  success: true;
  /** One event a line. */
  activity: string;
}

export interface StrategyPerformanceReply {
  success: true;
  performance: StrategyPerformanceView;
}

export interface StrategySignalQuery {
  status?: StrategySignal['status'];
  strategyId?: string;
  limit?: number;
}

export interface StrategySignalListReply {
  success: true;
  signals: StrategySignal[];
}

export interface StrategySignalReply {
  success: true;
  signal: StrategySignal;
}

/** One evaluation on the latest closed bar. */
export interface RunOnceReply {
  /** False when the strategy failed, even with HTTP status 200. */
  success: boolean;
  strategyId: string;
  evaluated?: true;
  action?: string;
  /** Why a bracket closed the position. */
  exit?: string;
  signals?: StrategySignal[];
  skipped?: string;
  error?: string;
  /** With it, the page writes the error in the user's language. */
  code?: string | undefined;
  kind?: 'strategy_error';
}

/** Omitted fields default to the strategy's own. Dates are YYYY-MM-DD, times HH:MM:SS. */
export interface BacktestRequest {
  symbol?: string;
  startDate?: string;
  endDate?: string;
  barSize?: string;
  params?: Record<string, unknown>;
  extendedHours?: boolean;
  startTime?: string;
  endTime?: string;
  maxBars?: number;
}

export interface BacktestTrade {
  side: 'long' | 'short';
  quantity: number;
  entryDate: string;
  entryPrice: number;
  exitDate: string;
  exitPrice: number;
  pnl: number;
  barsHeld: number;
  reason: string;
}

export interface BacktestReply {
  success: boolean;
  ok: boolean;
  error?: string;
  /** Percentages in `winRate` and `totalPnlPct`. */
  summary: {
    totalPnl: number;
    totalPnlPct: number;
    trades: number;
    wins: number;
    winRate: number;
    maxDrawdown: number;
    sharpeRatio: number | null;
    avgQuantity: number;
    /** The average market value of a position at its entry, the base of `totalPnlPct`. */
    positionNotional: number;
  };
  trades: BacktestTrade[];
  /** What the strategy's decisions got wrong, such as a stop on the wrong side of the price. */
  problems: string[];
  /** `seenAtOnce`: how many of the newest bars each decision sees at least. */
  range: { start: string; bars: number; seenAtOnce: number };
  /** The newest lines that the strategy has printed, and the `debug` values of its decisions. */
  output: string[];
  warnings: string[];
}

export interface PythonStrategyInfographicReply extends Omit<StrategyInfographicReply, 'strategy'> {
  strategy: PythonStrategyMeta;
}
