import type { Desk } from '../desk/desk';
import { newComparison } from '../desk/states';

/** Draws a second symbol over the chart; null takes it away. Its colour stays. */
export function compareWith({ comparison }: Desk, symbol: string | null): void {
  const { color } = comparison.get();
  comparison.set({ ...newComparison, color, symbol });
}
