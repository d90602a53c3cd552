import { useMemo } from 'react';
import { useMinuteClock } from '../../foundation/layout';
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
  // Another window may have entered, and be closed by now.
  const minute = useMinuteClock().getTime();
  const entered = useMemo(
    () => JSON.stringify(documents.map(({ id }) => [id, strategyMemory.listEntered(id)])),
    // eslint-disable-next-line react-hooks/exhaustive-deps
    [strategyMemory, documents, entryCount, minute],
  );
  return useMemo(() => {
    const symbols = new Map(JSON.parse(entered) as [string, string[]][]);
    const scope = { watchlistSymbols, selectedSymbol };
    return planStrategies(documents, scope, (strategyId) => symbols.get(strategyId) ?? []);
  }, [documents, entered, watchlistSymbols, selectedSymbol]);
}
