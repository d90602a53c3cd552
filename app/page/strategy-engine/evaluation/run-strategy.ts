import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { isRecent } from '../../../shared/recency';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import type { StrategyEvaluationReport } from '../../../shared/strategy-evaluations';
import type { SavedRun } from '../memory/saved-state';
import { copyPlainData, isJsonSafe } from '../plain-data';
import { MAX_ENTRY_DELAY_MS } from '../price-age';
import type { StrategyModule } from '../types';
import { runStrategyEvaluation } from './run-evaluation';
import { createStrategyContext } from './strategy-context';

/** Returns the document's parameters, or else those that the module declares. */
function readParameters(
  { definition }: ClientStrategyDocument,
  { metadata }: StrategyModule,
): Record<string, unknown> {
  const parameters = definition?.parameters ?? metadata?.parameters;
  if (!Array.isArray(parameters)) return {};
  return Object.fromEntries(
    parameters
      .filter((parameter) => parameter?.key)
      .map(({ key, value }) => [key, copyPlainData(value)]),
  );
}

/** Runs a strategy with its parameters, on a context of its own. */
export function runStrategy(
  strategy: ClientStrategyDocument,
  module: StrategyModule,
  context: StrategyContext,
  schedule: StrategySchedule,
  state: Record<string, unknown>,
): StrategyEvaluationReport {
  const ownContext = createStrategyContext(context, readParameters(strategy, module), schedule);
  return runStrategyEvaluation(module, ownContext, state);
}

/** Null if JSON can't hold what the strategy has returned. */
export function toSavedReport({
  result: { debug: _, ...result },
  asksOnce,
  isLate,
}: StrategyEvaluationReport): SavedRun['report'] {
  return isJsonSafe(result) ? { result, asksOnce, isLate } : null;
}

/** Returns the report of a run before the page was started. Null if nobody knows any more what it asked for. */
export function restoreReport(
  { report, rules: oldRules, at }: SavedRun,
  { rules, state, now }: { rules: string; state: Record<string, unknown>; now: string },
): StrategyEvaluationReport | null {
  // The order of an old match has the terms of its time.
  if (!report || oldRules !== rules) return null;
  const isOld = !isRecent(Date.parse(at), MAX_ENTRY_DELAY_MS, Date.parse(now));
  const isLate = isOld || report.isLate;
  return { ok: true, durationMs: 0, logs: [], nextState: state, ...report, isLate };
}
