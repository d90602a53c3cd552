import type { StrategyContext } from '../../../shared/strategy-context';
import type {
  StrategyEvaluationReport,
  StrategyLogEntry,
} from '../../../shared/strategy-evaluations';
import { describeCodeError } from '../compiler/code-errors';
import { runWithTimeLimit, StrategyTimeLimitError } from '../compiler/time-limit';
import { keepSafe } from '../memory/saved-state';
import { createStrategySdk } from '../sdk';
import { createStrategyState } from '../sdk/strategy-state';
import type { StrategyModule } from '../types';
import { copyPlainData, isPlainRecord } from '../plain-data';
import { normalizeStrategyResult, unmatchedResult } from './result';

/**
 * Runs a strategy once, on the given context itself and not on a copy. Errors are returned in the
 * report.
 */
export function runStrategyEvaluation(
  module: StrategyModule,
  context: StrategyContext,
  state: Record<string, unknown> = {},
): StrategyEvaluationReport {
  const logs: StrategyLogEntry[] = [];
  const startedAt = performance.now();
  const durationMs = () => Math.round(performance.now() - startedAt);
  try {
    const memory = createStrategyState(state);
    const sdk = createStrategySdk({ state: memory, logs, schedule: context.schedule });
    const { result, nextState } = runWithTimeLimit(() => {
      writeParameters(module, context.params);
      const returned = module.evaluate(context, sdk);
      const result = normalizeStrategyResult(module.metadata?.name, returned);
      return { result, nextState: { ...memory.collect(), ...result.stateUpdates } };
    });
    const { mistake } = module;
    return { ok: true, durationMs: durationMs(), result, logs, nextState, error: mistake };
  } catch (error) {
    const message = describeCodeError(error, 'Unknown strategy engine error');
    const title = module.metadata?.name || 'Untitled Strategy';
    return {
      ok: false,
      durationMs: durationMs(),
      result: unmatchedResult(title, 'Strategy evaluation failed.'),
      logs: [...logs, { level: 'error', message }],
      nextState: state,
      error: message,
      isStopped: error instanceof StrategyTimeLimitError,
    };
  }
}

/** Returns null if the strategy doesn't convert its state after a split, or fails to. */
export function convertAfterSplit(
  module: StrategyModule | undefined,
  state: Record<string, unknown>,
  factor: number,
): Record<string, unknown> | null {
  try {
    const converted = runWithTimeLimit(() => module?.onSplit?.(copyPlainData(state), factor));
    // A price that wasn't set yet becomes NaN, and no exit would ever be due.
    return isPlainRecord(converted) ? keepSafe(copyPlainData(converted)) : null;
  } catch {
    return null;
  }
}

const isSimple = (value: unknown) =>
  value === null || ['string', 'number', 'boolean'].includes(typeof value);

/**
 * Writes the current values into the parameters that the module declares, where its code reads
 * them.
 */
function writeParameters({ metadata }: StrategyModule, params: Record<string, unknown>): void {
  const parameters = metadata?.parameters;
  if (typeof parameters !== 'object' || parameters === null) return;
  const values = Object.entries(params).filter(([key, value]) => key && isSimple(value));
  if (!Array.isArray(parameters)) {
    Object.assign(parameters, Object.fromEntries(values));
    return;
  }
  for (const [key, value] of values) {
    for (const parameter of parameters) if (parameter?.key === key) parameter.value = value;
  }
}
