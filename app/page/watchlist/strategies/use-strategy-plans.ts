import { useMemo } from 'react';
import { useStore } from '../../foundation/store';
import { planStrategies, type StrategyPlan } from '../../strategy-engine';
import type { Desk } from '../desk/desk';

/** Returns where each of the user's strategies runs now. */
export function useStrategyPlans({ strategies, list, strategyMemory }: Desk): StrategyPlan[] {
  const documents = useStore(strategies, (state) => state.documents);
  // The memory itself can't be followed.
  const entryCount = useStore(strategies, (state) => state.entryCount);
  const watchlistSymbols = useStore(list, (state) => state.symbols);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  return useMemo(
    () =>
      planStrategies(documents, { watchlistSymbols, selectedSymbol }, (strategyId) =>
        strategyMemory.listEntered(strategyId),
      ),
    // eslint-disable-next-line react-hooks/exhaustive-deps
    [strategyMemory, documents, entryCount, watchlistSymbols, selectedSymbol],
  );
}
