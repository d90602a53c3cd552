import { normalizeSymbol } from '../../../shared/symbols';

const mostSymbols = 250;
const longestSymbol = 20;

export type WatchlistEntry = string | { symbol: string };

/** Returns the symbols as stored for support: deduplicated, in order. */
export function listWatchlistSymbols(entries: readonly WatchlistEntry[]): string[] {
  const symbols = entries
    .map((entry) => normalizeSymbol(typeof entry === 'string' ? entry : entry?.symbol))
    .filter((symbol) => symbol && symbol.length <= longestSymbol);
  return [...new Set(symbols)].slice(0, mostSymbols);
}
