import type { RunScope } from './client-strategies';
import { normalizeSymbolList } from './symbols';

/** A strategy without a scope runs on its own symbols if it names any, else on the selected one. */
export function normalizeRunScope(runScope: unknown, symbols: unknown): RunScope {
  if (runScope === 'current' || runScope === 'watchlist' || runScope === 'symbols') return runScope;
  return normalizeSymbolList(symbols).length > 0 ? 'symbols' : 'current';
}
