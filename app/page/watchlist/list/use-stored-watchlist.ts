import { useEffect } from 'react';
import { normalizeSymbol } from '../../../shared/symbols';
import { subscribeOtherWindows, useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { addSymbol } from './list-changes';
import { mergeLists } from './merge-lists';
import { selectSymbol } from './select-symbol';
import {
  readStoredWatchlist,
  saveSelectedSymbol,
  saveWatchlist,
  toStoredText,
  updatedEvent,
  watchlistKey,
} from './stored-watchlist';

/**
 * Stores the list when something of it changes that is kept, and takes over what other windows add
 * and remove. What was taken over isn't stored again: two windows would answer each other for ever.
 */
function shareList({ list }: Desk): () => void {
  // An unreadable list comes up empty: what is stored stays until the user changes something.
  let known = list.get().symbols.length > 0 ? '' : toStoredText(list.get());

  function save(): void {
    const text = toStoredText(list.get());
    if (text === known) return;
    known = text;
    saveWatchlist(list.get());
  }

  function takeOver(): void {
    const stored = readStoredWatchlist();
    if (!stored) return;
    const before = list.get();
    const merged = mergeLists(before, stored);
    const isSame =
      merged.items.size === before.items.size &&
      before.symbols.every((symbol) => merged.items.has(symbol));
    // A new list of the same symbols would subscribe to all of them again.
    const after = isSame ? { ...before, changedAt: merged.changedAt } : { ...before, ...merged };
    const { selectedSymbol } = before;
    if (selectedSymbol && before.items.has(selectedSymbol) && !after.items.has(selectedSymbol)) {
      after.selectedSymbol = after.symbols[0] ?? null;
    }
    known = toStoredText(after);
    list.set(after);
    // Two windows wrote at once, and the later one didn't know of this one's change.
    const isLost = [...merged.changedAt].some(
      ([symbol, at]) => stored.changedAt.get(symbol) !== at,
    );
    if (isLost) saveWatchlist(merged);
  }

  save();
  const stopSaving = list.subscribe(save);
  const stopFollowing = subscribeOtherWindows(watchlistKey, () => {
    try {
      takeOver();
    } catch {
      // Unreadable text of another program changes nothing here.
    }
  });
  return () => {
    stopSaving();
    stopFollowing();
  };
}

/** Keeps the list and the selection in the browser, and follows what others change there. */
export function useStoredWatchlist(desk: Desk): void {
  const { list } = desk;
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);

  useEffect(() => shareList(desk), [desk]);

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
    return () => window.removeEventListener(updatedEvent, takeSymbol);
  }, [desk, list]);
}
