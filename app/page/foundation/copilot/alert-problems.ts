import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { createStore, useStore } from '../store';

type AlertProblems = Readonly<Record<string, StrategyProblem>>;

/** Local to the window: each one evaluates the alerts itself while its Watch List is open. */
const store = createStore<{ problems: AlertProblems; isChecking: boolean }>({
  problems: {},
  isChecking: false,
});

/** Whether this window evaluates the alerts. */
export const useAreAlertsChecked = (): boolean => useStore(store, ({ isChecking }) => isChecking);

/** Call this when the evaluation starts. Returns the function to call at its end. */
export function startAlertChecks(): () => void {
  store.set({ isChecking: true });
  return () => store.set({ problems: {}, isChecking: false });
}

/** Returns why active alerts can't be evaluated at the moment, by alert id. */
export function useAlertProblems(): AlertProblems {
  return useStore(store, ({ problems }) => problems);
}

export function showAlertProblems(problems: AlertProblems): void {
  // Problems are reported again on every price update.
  if (JSON.stringify(problems) !== JSON.stringify(store.get().problems)) store.set({ problems });
}
