import type { ClientStrategyDocument, RunScope } from './client-strategies';
import { normalizeSymbolList } from './symbols';

/** A strategy without a scope runs on its own symbols if it names any, else on the selected one. */
export function normalizeRunScope(runScope: unknown, symbols: unknown): RunScope {
  if (runScope === 'current' || runScope === 'watchlist' || runScope === 'symbols') return runScope;
  return normalizeSymbolList(symbols).length > 0 ? 'symbols' : 'current';
}

export interface RunScopeOptions {
  selectedSymbol?: string | null;
  watchlistSymbols?: readonly string[];
}

type ScopedStrategy = Pick<ClientStrategyDocument, 'runScope' | 'symbols'>;

export function resolveRunScopeSymbols(
  { runScope, symbols }: ScopedStrategy,
  { selectedSymbol, watchlistSymbols }: RunScopeOptions = {},
): string[] {
  switch (normalizeRunScope(runScope, symbols)) {
    case 'current':
      return normalizeSymbolList([selectedSymbol]);
    case 'watchlist':
      return normalizeSymbolList(watchlistSymbols);
    case 'symbols':
      return normalizeSymbolList(symbols);
  }
}
