/** What a strategy holds and remembers of a symbol, as it is stored. */
import { isSameAccount } from '../../../shared/account-names';
import type {
  ClientStrategyEvaluation,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';
import type { StrategyAccount } from '../../../shared/strategy-executions';
import { isRecord, readRecord, readText } from '../../../shared/value-readers';
import { isJsonSafe } from '../plain-data';

export type State = Record<string, unknown>;

/** The account's position in the symbol; its quantity is 0 while only an own entry is open. */
export interface Holding {
  quantity: number;
  averageCost: number | null;
  /** Whether the strategy has bought some of it itself, or is about to. */
  isOwn?: boolean;
  /** YYYY-MM-DD, Eastern Time: its last change. */
  since: string;
}

/** The last run of a strategy on a symbol. */
export interface SavedRun {
  evaluationKey: string;
  /** ISO 8601. */
  at: string;
  /** Hash of the code and parameters. */
  rules: string;
  /** What it asked for: the page may have ended before that was done. Null if that can't be known. */
  report: Pick<StrategyEvaluationReport, 'result' | 'asksOnce' | 'isLate'> | null;
}

/**
 * From when on each set time of a strategy counts, in milliseconds since 1970, by its name. A run moves
 * that to the next day.
 */
export type SetTimes = Readonly<Record<string, number>>;

/** A strategy's memory of one symbol in one account. */
export interface SavedState {
  /** Null for strategies that only alert. */
  account: StrategyAccount | null;
  /** YYYY-MM-DD, Eastern Time: the day on which the state began. */
  day: string;
  state: State;
  lastRun?: SavedRun | undefined;
  setTimes?: SetTimes | undefined;
  /** When the strategy was last paused, or ran elsewhere, in milliseconds since 1970. */
  stop?: { from: number; until?: number } | undefined;
  /** Hash of the code and parameters. While shares are held: of those at the beginning. */
  rules?: string;
  holding: Holding | null;
  split?: ClientStrategyEvaluation['split'];
  /** The user wants the strategy to trade elsewhere until this account is active again. */
  isLeft?: boolean | undefined;
}

/** Whether the page may have ended before the shares arrived that the last run was to buy, or to sell short. */
export const isEntering = ({ account, lastRun }: SavedState): boolean =>
  account !== null && ['long', 'short'].includes(lastRun?.report?.result.signal ?? '');

/** Whether the strategy may hold shares of its own while nobody can tell. */
export const mayOwn = (saved: SavedState): boolean =>
  (saved.holding !== null && saved.holding.isOwn !== false) || isEntering(saved);

/** One text in storage: a strategy on a symbol, in each account. */
export interface StoredStates {
  strategyId: string;
  symbol: string;
  accounts: readonly SavedState[];
}

function readState(value: unknown): SavedState | null {
  if (!isRecord(value) || typeof value['day'] !== 'string') return null;
  return {
    ...(value as unknown as SavedState),
    state: readRecord(value['state']),
    lastRun: isRecord(value['lastRun']) ? (value['lastRun'] as unknown as SavedRun) : undefined,
    holding: isRecord(value['holding']) ? (value['holding'] as unknown as Holding) : null,
  };
}

export function parseStates(text: string | null): StoredStates | null {
  let stored: State;
  try {
    stored = readRecord(JSON.parse(text ?? 'null'));
  } catch {
    return null;
  }
  const { strategyId, symbol, accounts } = stored;
  if (typeof strategyId !== 'string' || !Array.isArray(accounts)) return null;
  return {
    strategyId,
    symbol: readText(symbol),
    accounts: accounts.map(readState).filter((state) => state !== null),
  };
}

/** Leaves out what JSON can't hold, such as a circular reference or NaN. */
export const keepSafe = (state: State): State =>
  Object.fromEntries(Object.entries(state).filter(([, value]) => isJsonSafe(value)));

/** Entries that JSON can't hold last as long as the page. */
export function writeStates({ accounts, ...owner }: StoredStates): string {
  const safe = accounts.map((saved) => ({ ...saved, state: keepSafe(saved.state) }));
  return JSON.stringify({ ...owner, accounts: safe });
}

export const isOfAccount = ({ account: own }: SavedState, account: StrategyAccount | null) =>
  account ? isSameAccount(own, account) : own === null;
