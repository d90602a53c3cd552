import { useEffect, useState } from 'react';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { RunScopeOptions } from '../../shared/run-scope';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { listStoredKeys, readStoredText, removeStored, writeStoredText } from '../foundation/store';
import { createEvaluationEngine } from './evaluation/engine';
import { createProblemLog } from './evaluation/problems';
import type { StateStorage } from './evaluation/state-memory';

function openStorage(prefix: string): StateStorage {
  return {
    list: () => listStoredKeys(prefix).map((key) => key.slice(prefix.length)),
    read: (stateKey) => readStoredText(prefix + stateKey),
    write: (stateKey, text) => writeStoredText(prefix + stateKey, text),
    remove: (stateKey) => removeStored(prefix + stateKey),
  };
}

/** Apart, because each engine drops the states of strategies that it doesn't know. */
const storagePrefixes = {
  strategies: 'client_strategy_state_v1:',
  alerts: 'copilot_alert_state_v1:',
};

/** Runs the active strategies, or alerts, on the given contexts and returns their evaluations. */
export function useClientStrategyEvaluations(
  contexts: readonly (StrategyContext | null)[],
  strategies: readonly ClientStrategyDocument[],
  { selectedSymbol, watchlistSymbols }: RunScopeOptions = {},
  kind: keyof typeof storagePrefixes = 'strategies',
): ClientStrategyEvaluation[] {
  const [evaluate] = useState(() =>
    createEvaluationEngine(Date.now, {
      storage: openStorage(storagePrefixes[kind]),
      runsEachMinute: kind === 'alerts',
    }),
  );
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
