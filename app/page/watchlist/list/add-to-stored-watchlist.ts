import { normalizeSymbol } from '../../../shared/symbols';
import { createWatchlistItem } from './items';
import { loadWatchlist, saveSelectedSymbol, saveWatchlist, updatedEvent } from './stored-watchlist';

/**
 * Adds a symbol from another screen, named by `source`, and selects it for the next visit. Returns
 * "listed" when it was there already.
 */
export function addToStoredWatchlist(text: string, source: string): 'added' | 'listed' | 'failed' {
  const symbol = normalizeSymbol(text);
  if (!symbol) return 'failed';
  const { items } = loadWatchlist();
  const isListed = items.has(symbol);
  if (!isListed) {
    saveWatchlist({ items: new Map(items).set(symbol, createWatchlistItem(symbol)) });
    // Storage may be full or disabled.
    if (!loadWatchlist().items.has(symbol)) return 'failed';
  }
  saveSelectedSymbol(symbol);
  window.dispatchEvent(new CustomEvent(updatedEvent, { detail: { symbol, source } }));
  return isListed ? 'listed' : 'added';
}
