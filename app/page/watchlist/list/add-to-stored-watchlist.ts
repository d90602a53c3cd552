import { normalizeSymbol } from '../../../shared/symbols';
import { createStore } from '../../foundation/store';
import { addSymbol } from './list-changes';
import { loadWatchlist, saveSelectedSymbol, saveWatchlist, updatedEvent } from './stored-watchlist';

/**
 * Adds a symbol from another screen, named by `source`, and selects it for the next visit. Returns
 * "listed" if it was on the list already.
 */
export function addToStoredWatchlist(text: string, source: string): 'added' | 'listed' | 'failed' {
  const symbol = normalizeSymbol(text);
  if (!symbol) return 'failed';
  const list = createStore(loadWatchlist());
  const isListed = list.get().items.has(symbol);
  if (!isListed) {
    addSymbol(list, symbol);
    saveWatchlist(list.get());
    // Storage may be full or disabled.
    if (!loadWatchlist().items.has(symbol)) return 'failed';
  }
  saveSelectedSymbol(symbol);
  window.dispatchEvent(new CustomEvent(updatedEvent, { detail: { symbol, source } }));
  return isListed ? 'listed' : 'added';
}
