import { useMemo } from 'react';
import { useStore } from '../../foundation/store';
import { planStrategies, type StrategyPlan } from '../../strategy-engine';
import type { Desk } from '../desk/desk';

/** Returns where each of the user's strategies runs now. */
export function useStrategyPlans({ strategies, list, strategyMemory }: Desk): StrategyPlan[] {
  const documents = useStore(strategies, (state) => state.documents);
  const watchlistSymbols = useStore(list, (state) => state.symbols);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  const entered = useStore(strategyMemory.entered);
  return useMemo(
    () => planStrategies(documents, { watchlistSymbols, selectedSymbol }, entered),
    [documents, watchlistSymbols, selectedSymbol, entered],
  );
}
