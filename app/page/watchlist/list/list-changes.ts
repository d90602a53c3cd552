/** Changes of the list, which keep `symbols` and `items` in sync. */
import type { Desk } from '../desk/desk';
import type { ListState } from '../desk/states';
import type { Store } from '../../foundation/store';
import type { WatchlistItem } from '../types';
import { createWatchlistItem } from './items';

type List = Store<ListState>;

/** Dates a change after the symbol's last one, even if the system clock was set back. */
function noteChange(changedAt: ListState['changedAt'], symbol: string): Map<string, number> {
  const at = Math.max(Date.now(), (changedAt.get(symbol) ?? 0) + 1);
  return new Map(changedAt).set(symbol, at);
}

/** Appends the normalized symbol, unless it is listed. */
export function addSymbol(list: List, symbol: string): void {
  list.set(({ symbols, items, changedAt }) =>
    items.has(symbol)
      ? {}
      : {
          symbols: [...symbols, symbol],
          items: new Map(items).set(symbol, createWatchlistItem(symbol)),
          changedAt: noteChange(changedAt, symbol),
        },
  );
}

/** Drops the row and its recent prices. If the symbol was selected, none is afterwards. */
export function removeSymbol(
  { list, recentPrices }: Pick<Desk, 'list' | 'recentPrices'>,
  symbol: string,
): void {
  recentPrices.delete(symbol);
  list.set(({ symbols, items, changedAt, selectedSymbol }) => ({
    symbols: symbols.filter((known) => known !== symbol),
    items: new Map([...items].filter(([known]) => known !== symbol)),
    changedAt: noteChange(changedAt, symbol),
    selectedSymbol: selectedSymbol === symbol ? null : selectedSymbol,
  }));
}

/** Maps each row. Return an unchanged row as the same object, so that nothing re-renders. */
export function changeItems(list: List, change: (item: WatchlistItem) => WatchlistItem): void {
  list.set(({ items }) => {
    const changed = [...items.values()].map(change);
    return changed.every((item) => item === items.get(item.symbol))
      ? {}
      : { items: new Map(changed.map((item) => [item.symbol, item])) };
  });
}

export function changeItem(
  list: List,
  symbol: string,
  change: (item: WatchlistItem) => WatchlistItem,
): void {
  changeItems(list, (item) => (item.symbol === symbol ? change(item) : item));
}
