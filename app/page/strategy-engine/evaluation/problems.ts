import type {
  ClientStrategyEvaluation,
  StrategyProblem,
} from '../../../shared/strategy-evaluations';
import { createLogger } from '../../foundation/logger';

const logger = createLogger('Strategies');

/** Returns why a strategy or alert doesn't run. A mistake that it outlives is none. */
export function findProblem({
  compilationError,
  report,
  waitsFor,
}: ClientStrategyEvaluation): StrategyProblem | null {
  const error = compilationError ?? (report?.ok ? null : report?.error);
  if (error) return { kind: 'failed', reason: { text: error } };
  return waitsFor && { kind: 'waiting', reason: waitsFor };
}

/**
 * Logs the problems of strategies to the browser's console: each failure once, and each wait when
 * it starts, for the first symbol only.
 */
export function createProblemLog(): (evaluations: readonly ClientStrategyEvaluation[]) => void {
  const failed = new Set<string>();
  let waiting = new Set<string>();

  return (evaluations) => {
    const nowWaiting = new Set<string>();
    for (const evaluation of evaluations) {
      const problem = findProblem(evaluation);
      if (!problem) continue;
      const { strategy, context, stateKey } = evaluation;
      const { id, name = id } = strategy;
      if (problem.kind === 'failed') {
        if (failed.has(stateKey)) continue;
        failed.add(stateKey);
        logger.warn(`"${name}" can't be evaluated on ${context.symbol}: ${problem.reason.text}`);
      } else {
        if (nowWaiting.has(id)) continue;
        nowWaiting.add(id);
        if (!waiting.has(id))
          logger.info(`"${name}" waits on ${context.symbol}: ${problem.reason.text}`);
      }
    }
    waiting = nowWaiting;
  };
}
