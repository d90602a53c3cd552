import { useEffect, useState } from 'react';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { createEvaluationEngine, type EngineOptions } from './evaluation/engine';
import { createProblemLog } from './evaluation/problems';
import type { StrategyPlan } from './types';

/** Runs the planned strategies, or alerts, on the given contexts and returns their evaluations. */
export function useClientStrategyEvaluations(
  contexts: readonly (StrategyContext | null)[],
  plans: readonly StrategyPlan[],
  options: EngineOptions,
): ClientStrategyEvaluation[] {
  const [evaluate] = useState(() => createEvaluationEngine(Date.now, options));
  const [logProblems] = useState(createProblemLog);
  const [evaluations, setEvaluations] = useState<ClientStrategyEvaluation[]>([]);
  useEffect(() => {
    // Not during rendering: React may discard a render, but a run may send an order.
    // eslint-disable-next-line react-hooks/set-state-in-effect
    setEvaluations(evaluate({ contexts: contexts.filter((context) => context !== null), plans }));
  }, [evaluate, contexts, plans]);
  useEffect(() => logProblems(evaluations), [logProblems, evaluations]);
  return evaluations;
}
