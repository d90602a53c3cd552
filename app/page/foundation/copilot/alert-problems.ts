import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { createStore, useStore } from '../store';

type AlertProblems = Readonly<Record<string, StrategyProblem>>;

/** Local to the window: each one evaluates the alerts itself. */
const store = createStore<{ problems: AlertProblems }>({ problems: {} });

/** Returns why active alerts can't be evaluated at the moment, by alert id. */
export function useAlertProblems(): AlertProblems {
  return useStore(store, ({ problems }) => problems);
}

export function showAlertProblems(problems: AlertProblems): void {
  // Problems are reported again on every price update.
  if (JSON.stringify(problems) !== JSON.stringify(store.get().problems)) store.set({ problems });
}
