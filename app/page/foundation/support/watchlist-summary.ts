import { normalizeSymbol } from '../../../shared/symbols';

const maxSymbols = 250;
const maxSymbolLength = 20;

export type WatchlistEntry = string | { symbol: string };

/** Returns the symbols as stored for support: deduplicated, in order. */
export function listWatchlistSymbols(entries: readonly WatchlistEntry[]): string[] {
  const symbols = entries
    .map((entry) => normalizeSymbol(typeof entry === 'string' ? entry : entry?.symbol))
    .filter((symbol) => symbol && symbol.length <= maxSymbolLength);
  return [...new Set(symbols)].slice(0, maxSymbols);
}
