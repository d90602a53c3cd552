import type { ClientStrategyDocument } from './client-strategies';
import type { CodedText } from './coded-texts';
import type { StrategyContext } from './strategy-context';

export type StrategySignalDirection = 'long' | 'short' | 'exit';

export const actionTypes = [
  'alert',
  'signal',
  'manual_approval',
  'paper_order',
  'live_order',
  'order',
  'cancel_order',
  'close_position',
  'log',
] as const;

export interface StrategyAction {
  type: (typeof actionTypes)[number];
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
  /** Why the run failed, with the line of the code if that is known, or a mistake that it outlived. */
  error?: string | undefined;
  /** It took too long and was stopped, so it is repeated. */
  isStopped?: boolean;
  /** It has changed its state, or runs once a day: it may not ask for the same again. */
  asksOnce?: boolean;
  /** Whether it ran after its trigger window, or for a page that has ended before its order was sent. */
  isLate?: boolean;
}

/** A set time that has passed, although the strategy hasn't run at it. */
export interface PassedTime {
  dateEt: string;
  /** H:MM or H:MM:SS. */
  at: string;
  /** Its session has ended. Until then, the strategy runs late. */
  isMissed: boolean;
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

/** Why a strategy or alert isn't evaluated: its code fails, or its data isn't loaded. */
export interface StrategyProblem {
  kind: 'failed' | 'waiting';
  /** The error of its code is in English. */
  reason: CodedText;
}

/**
 * Runs on each new bar, each change of the newest bar, each price, or by schedule only.
 */
export type EvaluationCadence = 'bar_close' | 'bar_update' | 'tick' | 'scheduled';

export interface StrategyTiming {
  cadence: EvaluationCadence;
  barSize: string;
  /** Today's triggers: H:MM or H:MM:SS, Eastern Time. */
  triggerTimes: string[];
}

/** The evaluation state of one strategy on one symbol. */
export interface ClientStrategyEvaluation {
  strategy: ClientStrategyDocument;
  context: StrategyContext;
  /** What the account shows, in whole shares. The context has the strategy's own where others hide them. */
  timing: StrategyTiming;
  /**
   * The last run; null before the first, when the strategy doesn't compile, and when only a page before this
   * one knew what the run has asked for.
   */
  report: StrategyEvaluationReport | null;
  compilationError: string | null;
  /** Why it isn't evaluated at the moment: the account or its bar history isn't loaded yet. */
  waitsFor: CodedText | null;
  /** ISO 8601: since when. */
  waitsSince: string | null;
  passedTimes: PassedTime[];
  lastEvaluatedAt: string | null;
  /** Identifies the last run, and so distinguishes one match from the next. */
  evaluationKey: string;
  /**
   * Lets the strategy decide again, with what it remembered before the last run. Returns false if it has
   * noted more since. Missing after a set time.
   */
  undoRun?: (() => boolean) | undefined;
  stateKey: string;
  consoleEvents: StrategyConsoleEvent[];
  /** The strategy only looks after what it has bought: it runs elsewhere now. */
  isExitOnly: boolean;
  /** Identifies the code if it, or its parameters, has changed since the account holds these shares. */
  newRules: string | null;
  /**
   * The last split at which the strategy forgot the numbers that it had noted. `factor` is 2 for two new
   * shares in place of an old one; the date is in Eastern Time.
   */
  split: { factor: number; date: string } | null;
}
