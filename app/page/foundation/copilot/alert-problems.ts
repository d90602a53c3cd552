import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { createStore, useStore } from '../store';

/** What the badge of such an alert says in place of "Watching". */
export const alertProblemLabels = { waiting: 'Waiting', failed: "Can't be checked" } as const;

type AlertProblems = Readonly<Record<string, StrategyProblem>>;

/** Each window evaluates the alerts itself, while its Watch List is open. */
const store = createStore<{ problems: AlertProblems }>({ problems: {} });

/** Returns why active alerts can't be checked at the moment, by their ids. */
export function useAlertProblems(): AlertProblems {
  return useStore(store, ({ problems }) => problems);
}

export function showAlertProblems(problems: AlertProblems): void {
  // They are found again at every price.
  if (JSON.stringify(problems) !== JSON.stringify(store.get().problems)) store.set({ problems });
}
