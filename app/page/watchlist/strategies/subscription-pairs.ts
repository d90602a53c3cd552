import { compareBarSizes, type SupportedBarSize } from '../../../shared/bar-sizes';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { resolveRunScopeSymbols, type RunScopeOptions } from '../../../shared/run-scope';
import { normalizeSymbolList } from '../../../shared/symbols';
import { compileClientStrategies, listRequiredBarSizes } from '../../strategy-engine';
import type { StrategySubscriptionPair } from '../types';

export function getStrategyBarSizes(strategy: ClientStrategyDocument): SupportedBarSize[] {
  return listRequiredBarSizes(strategy, compileClientStrategies([strategy])[0]?.module);
}

/**
 * Returns the live bars that the active strategies need, without duplicates, by symbol and bar
 * size.
 */
export function getStrategySubscriptionPairs(
  strategies: readonly ClientStrategyDocument[],
  scope: RunScopeOptions,
): StrategySubscriptionPair[] {
  const barSizes = new Map<string, Set<SupportedBarSize>>();
  for (const strategy of strategies) {
    if (strategy.status !== 'active') continue;
    const symbols = [
      ...resolveRunScopeSymbols(strategy, scope),
      ...(strategy.contextSymbols ?? []),
    ];
    const needed = symbols.length > 0 ? getStrategyBarSizes(strategy) : [];
    for (const symbol of normalizeSymbolList(symbols)) {
      barSizes.set(symbol, new Set([...(barSizes.get(symbol) ?? []), ...needed]));
    }
  }
  return [...barSizes]
    .sort(([first], [second]) => first.localeCompare(second))
    .flatMap(([symbol, sizes]) =>
      [...sizes].sort(compareBarSizes).map((barSize) => ({ symbol, barSize })),
    );
}

/** Equal for equal pairs. */
export function subscriptionPairsKey(pairs: readonly StrategySubscriptionPair[]): string {
  return pairs.map(({ symbol, barSize }) => `${symbol}:${barSize}`).join('|');
}
