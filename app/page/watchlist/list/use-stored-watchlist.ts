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
 * Saves the list when a stored value changes, and merges in the symbols that other windows add and
 * remove. What was merged in isn't saved again, or two windows would trigger each other forever.
 */
function syncList({ list }: Desk): () => void {
  // An unreadable list loads as empty. Don't overwrite it until the user changes something.
  let savedText = list.get().symbols.length > 0 ? '' : toStoredText(list.get());

  function save(): void {
    const text = toStoredText(list.get());
    if (text === savedText) return;
    // With full storage, the next change or price retries.
    if (saveWatchlist(list.get())) savedText = text;
  }

  function mergeStored(): void {
    const stored = readStoredWatchlist();
    if (!stored) return;
    const before = list.get();
    const merged = mergeLists(before, stored);
    const isSame =
      merged.items.size === before.items.size &&
      before.symbols.every((symbol) => merged.items.has(symbol));
    // A new `symbols` array would resubscribe to all of them, so keep it if they are the same.
    const after = isSame ? { ...before, changedAt: merged.changedAt } : { ...before, ...merged };
    const { selectedSymbol } = before;
    if (selectedSymbol && before.items.has(selectedSymbol) && !after.items.has(selectedSymbol)) {
      after.selectedSymbol = after.symbols[0] ?? null;
    }
    savedText = toStoredText(after);
    list.set(after);
    // Another window saved at the same time, without this window's change: save that again.
    const isLost = [...merged.changedAt].some(
      ([symbol, at]) => stored.changedAt.get(symbol) !== at,
    );
    if (isLost) saveWatchlist(merged);
  }

  save();
  const stopSaving = list.subscribe(save);
  const stopFollowing = subscribeOtherWindows(watchlistKey, () => {
    try {
      mergeStored();
    } catch {
      // Ignore text that isn't a valid list.
    }
  });
  return () => {
    stopSaving();
    stopFollowing();
  };
}

/**
 * Keeps the list and the selection in the browser's storage, and merges in changes from elsewhere.
 */
export function useStoredWatchlist(desk: Desk): void {
  const { list } = desk;
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);

  useEffect(() => syncList(desk), [desk]);

  useEffect(() => {
    if (selectedSymbol) saveSelectedSymbol(selectedSymbol);
  }, [selectedSymbol]);

  useEffect(() => {
    function selectAddedSymbol(event: Event) {
      const { detail } = event as CustomEvent<{ symbol?: unknown } | null>;
      const symbol = normalizeSymbol(detail?.symbol);
      if (!symbol) return;
      addSymbol(list, symbol);
      selectSymbol(desk, symbol);
    }
    window.addEventListener(updatedEvent, selectAddedSymbol);
    return () => window.removeEventListener(updatedEvent, selectAddedSymbol);
  }, [desk, list]);
}
