import type { CodedText } from '../../../shared/coded-texts';
import type { ClientStrategyEvaluation, LateRun } from '../../../shared/strategy-evaluations';
import { normalizeSymbol } from '../../../shared/symbols';
import type { BarSeries } from '../types';

/** Histories usually load within seconds, and a notice for those would only flicker. */
const MIN_WAIT_MS = 10_000;
const MAX_SYMBOLS = 5;

export function listSymbols(symbols: readonly string[]): string {
  const more = symbols.length - MAX_SYMBOLS;
  return symbols.slice(0, MAX_SYMBOLS).join(', ') + (more > 0 ? ` +${more}` : '');
}

/** A strategy that is held up on some symbols, because their prices or the account are missing. */
export interface StrategyWait {
  id: string;
  kind: 'waiting' | 'late' | 'missed';
  strategyName: string;
  symbols: string[];
  /** The scheduled time in Eastern Time: H:MM, after the date if the run was missed. */
  at: string;
  missing: LateRun['missing'];
  /** Why loading a history failed. */
  error: CodedText | null;
}

/** Leaves out symbols without trades, which have nothing to load. */
function findUnloaded({ strategy, context }: ClientStrategyEvaluation, series: BarSeries) {
  return [context.symbol, ...(strategy.contextSymbols ?? [])]
    .flatMap((symbol) => Object.values(series[normalizeSymbol(symbol)] ?? {}))
    .filter(({ history }) => history === 'loading' || history === 'failed');
}

function findKinds(run: ClientStrategyEvaluation, isUnloaded: boolean): StrategyWait['kind'][] {
  const { waitsFor, waitsSince, lateRun, context } = run;
  if (lateRun && !lateRun.isMissed) return ['late'];
  const kinds: StrategyWait['kind'][] = lateRun ? ['missed'] : [];
  if (!waitsFor || !waitsSince) return kinds;
  const waitedMs = Date.parse(context.runtime.generatedAt) - Date.parse(waitsSince);
  return isUnloaded && waitedMs >= MIN_WAIT_MS ? [...kinds, 'waiting'] : kinds;
}

/** Returns what to report to the user, once per strategy and reason. */
export function findStrategyWaits(
  runs: readonly ClientStrategyEvaluation[],
  series: BarSeries,
): StrategyWait[] {
  const waits = new Map<string, StrategyWait>();
  for (const run of runs) {
    const unloaded = findUnloaded(run, series);
    const { id: strategyId, name: strategyName = strategyId } = run.strategy;
    for (const kind of findKinds(run, unloaded.length > 0)) {
      const { dateEt = '', at: time = '', missing = 'prices' } = run.lateRun ?? {};
      const at = { waiting: '', late: time, missed: `${dateEt} ${time}` }[kind];
      const id = [kind, strategyId, at].join(' ');
      const known = waits.get(id);
      const wait = known ?? { id, kind, strategyName, symbols: [], at, missing, error: null };
      wait.symbols.push(run.context.symbol);
      if (kind !== 'missed' && missing === 'prices')
        wait.error ??= unloaded.find(({ error }) => error)?.error ?? null;
      waits.set(id, wait);
    }
  }
  return [...waits.values()];
}
