/** The only places that change the list: they keep its symbols and its rows the same. */
import type { Desk } from '../desk/desk';
import type { ListState } from '../desk/states';
import type { Store } from '../../foundation/store';
import type { WatchlistItem } from '../types';
import { createWatchlistItem } from './items';

type List = Store<ListState>;

/** Later than the symbol's last change, also after the computer's clock was set back. */
function noteChange(changedAt: ListState['changedAt'], symbol: string): Map<string, number> {
  const at = Math.max(Date.now(), (changedAt.get(symbol) ?? 0) + 1);
  return new Map(changedAt).set(symbol, at);
}

/** Puts the symbol at the end, unless it is there. Expects it normalized. */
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

/** Drops the row and its recent prices. Nothing else is selected in place of a selected symbol. */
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

/** Answers each row changed, or as it is: then nothing is drawn anew. */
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
