import { useEffect, useState } from 'react';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { RunScopeOptions } from '../../shared/run-scope';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { createEvaluationEngine } from './evaluation/engine';
import { createProblemLog } from './evaluation/problems';

/**
 * Runs the active strategies on the symbols whose contexts are given, and tells where each stands.
 * The strategies' states last as long as the component.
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
    // Not while rendering: React may drop a render, but a strategy's run may become an order.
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
