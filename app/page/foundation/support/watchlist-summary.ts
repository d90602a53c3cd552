/*
 * Turns a watchlist into the list of symbols stored for support, which `queueWatchlistSummarySync`
 * also joins into the signature that reveals a change.
 */
import { normalizeSymbol } from '../../../shared/symbols';

const MAX_SYMBOLS = 250;
const MAX_SYMBOL_LENGTH = 20;

export type WatchlistEntry = string | { symbol: string };

/** Returns the symbols as stored for support: deduplicated, in order. */
export function listWatchlistSymbols(entries: readonly WatchlistEntry[]): string[] {
  const symbols = entries
    .map((entry) => normalizeSymbol(typeof entry === 'string' ? entry : entry?.symbol))
    .filter((symbol) => symbol && symbol.length <= MAX_SYMBOL_LENGTH);
  // Duplicates go before the cut, so they don't use up the limit.
  return [...new Set(symbols)].slice(0, MAX_SYMBOLS);
}
