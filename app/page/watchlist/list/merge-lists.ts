import type { ListState } from '../desk/states';

export type WatchedList = Pick<ListState, 'symbols' | 'items' | 'changedAt'>;

/**
 * Merges this window's list with the stored one, which other windows write too. The latest change
 * of a symbol wins; without one, the stored list does. This window's rows stay the same objects,
 * since they hold its live prices.
 */
export function mergeLists(own: WatchedList, stored: WatchedList): WatchedList {
  const changedAt = new Map(stored.changedAt);
  const isListed = new Map(stored.symbols.map((symbol) => [symbol, true]));
  for (const [symbol, at] of own.changedAt) {
    if (at <= (changedAt.get(symbol) ?? 0)) continue;
    changedAt.set(symbol, at);
    isListed.set(symbol, own.items.has(symbol));
  }
  const symbols = [...isListed.keys()].filter((symbol) => isListed.get(symbol));
  return {
    symbols,
    items: new Map(
      symbols.map((symbol) => [symbol, own.items.get(symbol) ?? stored.items.get(symbol)!]),
    ),
    changedAt,
  };
}
