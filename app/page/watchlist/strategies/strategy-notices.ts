/** What the user has to know about strategies that can't do their work, or do it differently. */
import type { CodedText } from '../../../shared/coded-texts';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { normalizeSymbol } from '../../../shared/symbols';
import { findProblem } from '../../strategy-engine';
import type { BarSeries } from '../types';

/** What passes within seconds, such as the loading of a history, would only flicker. */
const MIN_WAIT_MS = 10_000;
const MAX_SYMBOLS = 5;

export function listSymbols(symbols: readonly string[]): string {
  const more = symbols.length - MAX_SYMBOLS;
  return symbols.slice(0, MAX_SYMBOLS).join(', ') + (more > 0 ? ` +${more}` : '');
}

type Kind =
  | 'failed'
  | 'waiting'
  | 'heldElsewhere'
  | 'badTime'
  | 'late'
  | 'lateForAccount'
  | 'missed'
  | 'changed'
  | 'split';

export interface StrategyNotice {
  id: string;
  kind: Kind;
  strategyId: string;
  strategyName: string;
  symbols: string[];
  /** The scheduled time in Eastern Time: H:MM, after the date if the run was missed. */
  at: string;
  /** Why its code or the loading of a history has failed. */
  error: CodedText | null;
}

/** Whether the user closes the notice, because it tells of something that is over. */
export const isOfPast = ({ kind }: StrategyNotice) =>
  kind === 'missed' || kind === 'changed' || kind === 'split';

type Finding = Pick<StrategyNotice, 'kind'> & Partial<Pick<StrategyNotice, 'at' | 'error'>>;

/** Leaves out symbols without trades, which have nothing to load. */
function findUnloaded({ strategy, context }: ClientStrategyEvaluation, series: BarSeries) {
  return [context.symbol, ...(strategy.contextSymbols ?? [])]
    .flatMap((symbol) => Object.values(series[normalizeSymbol(symbol)] ?? {}))
    .filter(({ history }) => history === 'loading' || history === 'failed');
}

function* findWaits(run: ClientStrategyEvaluation, series: BarSeries): Generator<Finding> {
  const { waitsFor, waitsSince, passedTimes, context } = run;
  const unloaded = findUnloaded(run, series);
  const error = unloaded.find((one) => one.error)?.error ?? null;
  const isHeldElsewhere = waitsFor?.code === 'HELD_ELSEWHERE';
  if (isHeldElsewhere) yield { kind: 'heldElsewhere', error: waitsFor };
  if (waitsFor?.code === 'TIME_UNREADABLE') yield { kind: 'badTime', error: waitsFor };
  for (const { dateEt, at, isMissed } of passedTimes) {
    if (isMissed) yield { kind: 'missed', at: `${dateEt} ${at}` };
    else if (waitsFor?.code?.startsWith('ACCOUNT_')) yield { kind: 'lateForAccount', at };
    else if (!isHeldElsewhere) yield { kind: 'late', at, error };
  }
  if (passedTimes.some(({ isMissed }) => !isMissed)) return;
  const waitedMs = Date.parse(context.runtime.generatedAt) - Date.parse(waitsSince ?? '');
  if (waitsFor && unloaded.length > 0 && waitedMs >= MIN_WAIT_MS) yield { kind: 'waiting', error };
}

/** A run that took too long is repeated in a moment, and at a set time after five seconds. */
function isRepeatedSoon({ report, lastEvaluatedAt, context }: ClientStrategyEvaluation): boolean {
  const ageMs = Date.parse(context.runtime.generatedAt) - Date.parse(lastEvaluatedAt ?? '');
  return report?.isStopped === true && ageMs < 6_000;
}

function* findAll(run: ClientStrategyEvaluation, series: BarSeries): Generator<Finding> {
  const problem = findProblem(run);
  if (problem?.kind === 'failed' && !isRepeatedSoon(run))
    yield { kind: 'failed', error: problem.reason };
  yield* findWaits(run, series);
  if (run.newRules) yield { kind: 'changed', at: run.newRules };
  if (run.split) yield { kind: 'split', at: run.split.date };
}

/** Returns what to report to the user, once per strategy and reason. */
export function findStrategyNotices(
  runs: readonly ClientStrategyEvaluation[],
  series: BarSeries,
): StrategyNotice[] {
  const notices = new Map<string, StrategyNotice>();
  for (const run of runs) {
    const { id: strategyId, name: strategyName = strategyId } = run.strategy;
    for (const { kind, at = '', error = null } of findAll(run, series)) {
      const id = [kind, strategyId, at].join(' ');
      const names = { strategyId, strategyName };
      const notice = notices.get(id) ?? { id, kind, ...names, symbols: [], at, error };
      notice.symbols.push(run.context.symbol);
      notice.error ??= error;
      notices.set(id, notice);
    }
  }
  return [...notices.values()];
}
