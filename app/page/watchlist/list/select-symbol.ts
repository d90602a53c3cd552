import type { Desk } from '../desk/desk';

/**
 * Selects a symbol. Drops an order edit on its way to the ticket, which was for the previous
 * symbol.
 */
export function selectSymbol({ list, panels }: Desk, symbol: string): void {
  if (symbol === list.get().selectedSymbol) return;
  list.set({ selectedSymbol: symbol });
  panels.set({ orderToEdit: null });
}
