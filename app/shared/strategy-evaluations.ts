import type { ClientStrategyDocument } from './client-strategies';
import type { StrategyContext } from './strategy-context';

export type StrategySignalDirection = 'long' | 'short' | 'exit';

/** An action that a strategy requests. */
export interface StrategyAction {
  type:
    | 'alert'
    | 'signal'
    | 'manual_approval'
    | 'paper_order'
    | 'live_order'
    | 'order'
    | 'cancel_order'
    | 'close_position'
    | 'log';
  summary: string;
  payload?: Record<string, unknown>;
  signal?: StrategySignalDirection;
}

/** Unvalidated: exactly as the strategy wrote it. */
export interface StrategyLogEntry {
  level: unknown;
  message: unknown;
  context?: unknown;
}

export interface StrategyEvaluationResult {
  matched: boolean;
  title: string;
  summary: string;
  signal: StrategySignalDirection | null;
  // Suggested prices.
  entry?: number | null;
  stop?: number | null;
  target?: number | null;
  actions: StrategyAction[];
  /** Merged into the strategy's state. */
  stateUpdates: Record<string, unknown>;
  debug?: unknown;
}

/** One run of a strategy. */
export interface StrategyEvaluationReport {
  ok: boolean;
  durationMs: number;
  result: StrategyEvaluationResult;
  logs: StrategyLogEntry[];
  nextState: Record<string, unknown>;
  /** Only when the run failed. */
  error?: string;
  /** It ran after the window of its trigger, because its bars or the account came late. */
  isLate?: boolean;
}

/** A trigger whose window passed while the strategy waited for its bars or the account. */
export interface LateRun {
  dateEt: string;
  /** H:MM or H:MM:SS. */
  at: string;
  /** The session has ended, so it won't run any more. */
  isMissed: boolean;
  missing: 'prices' | 'account';
}

export interface StrategyConsoleEvent {
  id: string;
  timestamp: string;
  /** HH:MM:SS. */
  timestampEt: string | null;
  strategyId: string;
  strategyName: string;
  symbol: string;
  level: 'error' | 'info' | 'warn' | 'state' | 'match' | 'skip';
  label: 'COMPILE' | 'WAIT' | 'EVAL' | 'LOG' | 'ERROR' | 'STATE' | 'MATCH' | 'SKIP';
  message: string;
  details?: unknown;
}

/** Why a strategy or an alert isn't evaluated: its code fails, or it waits for data. */
export interface StrategyProblem {
  kind: 'failed' | 'waiting';
  reason: string;
}

/** The evaluation state of one strategy on one symbol. */
export interface ClientStrategyEvaluation {
  strategy: ClientStrategyDocument;
  context: StrategyContext;
  /** The last run; null before the first, and when the strategy doesn't compile. */
  report: StrategyEvaluationReport | null;
  compilationError: string | null;
  /** Why it isn't evaluated for now: the account or the history of its bars isn't there yet. */
  waitsFor: string | null;
  /** ISO 8601: when that began. */
  waitsSince: string | null;
  lateRun: LateRun | null;
  lastEvaluatedAt: string | null;
  /** Identifies the last run, and so distinguishes one match from the next. */
  evaluationKey: string;
  stateKey: string;
  consoleEvents: StrategyConsoleEvent[];
}
