import { useEffect } from 'react';
import { parseJson } from '../../../shared/json';
import { normalizeSymbol } from '../../../shared/symbols';
import { subscribeOtherWindows, useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { readStoredItems } from './items';
import { addSymbol } from './list-changes';
import { selectSymbol } from './select-symbol';
import {
  saveSelectedSymbol,
  saveWatchlist,
  toListState,
  updatedEvent,
  watchlistKey,
} from './stored-watchlist';

/** Another window has the last word on what is watched; live figures stay those of this one. */
function takeOver({ list }: Desk, text: string): void {
  const stored = parseJson(text);
  if (!Array.isArray(stored)) return;
  list.set(({ items, selectedSymbol }) => {
    const taken = readStoredItems(stored).map((entry) => {
      const known = items.get(entry.symbol);
      return known
        ? {
            ...known,
            previousClose: entry.previousClose,
            previousCloseDate: entry.previousCloseDate,
            regularSessionPrice: entry.regularSessionPrice,
            regularSessionPreviousClose: entry.regularSessionPreviousClose,
            regularSessionChange: entry.regularSessionChange,
            regularSessionChangePercent: entry.regularSessionChangePercent,
            regularSessionDate: entry.regularSessionDate,
          }
        : entry;
    });
    const isSelectedListed = taken.some(({ symbol }) => symbol === selectedSymbol);
    return toListState(taken, isSelectedListed ? selectedSymbol : (taken[0]?.symbol ?? null));
  });
}

/** Keeps the list and the selection in the browser, and follows what others change there. */
export function useStoredWatchlist(desk: Desk): void {
  const { list } = desk;
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);

  useEffect(() => {
    // An unreadable list comes up empty: what is stored stays until the user changes something.
    if (list.get().symbols.length > 0) saveWatchlist(list.get());
    return list.subscribe(() => saveWatchlist(list.get()));
  }, [list]);

  useEffect(() => {
    if (selectedSymbol) saveSelectedSymbol(selectedSymbol);
  }, [selectedSymbol]);

  useEffect(() => {
    function takeSymbol(event: Event) {
      const { detail } = event as CustomEvent<{ symbol?: unknown } | null>;
      const symbol = normalizeSymbol(detail?.symbol);
      if (!symbol) return;
      addSymbol(list, symbol);
      selectSymbol(desk, symbol);
    }
    window.addEventListener(updatedEvent, takeSymbol);
    const unsubscribe = subscribeOtherWindows(watchlistKey, (text) => {
      if (text) takeOver(desk, text);
    });
    return () => {
      window.removeEventListener(updatedEvent, takeSymbol);
      unsubscribe();
    };
  }, [desk, list]);
}
