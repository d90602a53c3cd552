import type { Desk } from '../desk/desk';
import { initialComparison } from '../desk/states';

/** Compares the chart with a second symbol; null ends the comparison. The line keeps its color. */
export function compareWith({ comparison }: Desk, symbol: string | null): void {
  const { color } = comparison.get();
  comparison.set({ ...initialComparison, color, symbol });
}
