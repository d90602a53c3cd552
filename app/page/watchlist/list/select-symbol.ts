import type { Desk } from '../desk/desk';

/** An order that was on its way into the ticket belongs to the symbol before. */
export function selectSymbol({ list, panels }: Desk, symbol: string): void {
  if (symbol === list.get().selectedSymbol) return;
  list.set({ selectedSymbol: symbol });
  panels.set({ orderToEdit: null });
}
