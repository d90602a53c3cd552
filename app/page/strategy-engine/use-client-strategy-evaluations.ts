import { useEffect, useState } from 'react';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { RunScopeOptions } from '../../shared/run-scope';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { createEvaluationEngine } from './evaluation/engine';
import { createProblemLog } from './evaluation/problems';

/**
 * Runs the active strategies on the given contexts and returns their evaluations. Their state lasts
 * as long as the component.
 */
export function useClientStrategyEvaluations(
  contexts: readonly (StrategyContext | null)[],
  strategies: readonly ClientStrategyDocument[],
  { selectedSymbol, watchlistSymbols }: RunScopeOptions = {},
): ClientStrategyEvaluation[] {
  const [evaluate] = useState(() => createEvaluationEngine());
  const [logProblems] = useState(createProblemLog);
  const [evaluations, setEvaluations] = useState<ClientStrategyEvaluation[]>([]);
  useEffect(() => {
    // Not during rendering: React may discard a render, but a run may send an order.
    // eslint-disable-next-line react-hooks/set-state-in-effect
    setEvaluations(
      evaluate({
        contexts: contexts.filter((context) => context !== null),
        strategies,
        scope: { selectedSymbol, watchlistSymbols },
      }),
    );
  }, [evaluate, contexts, strategies, selectedSymbol, watchlistSymbols]);
  useEffect(() => logProblems(evaluations), [logProblems, evaluations]);
  return evaluations;
}
