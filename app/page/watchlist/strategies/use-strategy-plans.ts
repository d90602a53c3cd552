import { useMemo } from 'react';
import { etDateOf } from '../../../shared/market-time';
import { useStore } from '../../foundation/store';
import { planStrategies, type StrategyPlan } from '../../strategy-engine';
import type { Desk } from '../desk/desk';

/** Returns where each of the user's strategies runs now. */
export function useStrategyPlans({ strategies, list, strategyMemory }: Desk): StrategyPlan[] {
  const documents = useStore(strategies, (state) => state.documents);
  const watchlistSymbols = useStore(list, (state) => state.symbols);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  return useMemo(() => {
    const today = etDateOf(Date.now())!;
    return planStrategies(documents, { watchlistSymbols, selectedSymbol }, (strategyId) =>
      strategyMemory.listEntered(strategyId, today),
    );
  }, [strategyMemory, documents, watchlistSymbols, selectedSymbol]);
}
