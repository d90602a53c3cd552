import { compareBarSizes, type SupportedBarSize } from '../../../shared/bar-sizes';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { normalizeSymbolList } from '../../../shared/symbols';
import {
  compileClientStrategies,
  listRequiredBarSizes,
  type StrategyPlan,
} from '../../strategy-engine';
import type { StrategySubscriptionPair } from '../types';

export function getStrategyBarSizes(strategy: ClientStrategyDocument): SupportedBarSize[] {
  return listRequiredBarSizes(strategy, compileClientStrategies([strategy])[0]?.module);
}

/** Returns the live bars that strategies need, without duplicates, by symbol and bar size. */
export function getStrategySubscriptionPairs(
  plans: readonly StrategyPlan[],
): StrategySubscriptionPair[] {
  const barSizes = new Map<string, Set<SupportedBarSize>>();
  for (const { strategy, symbols } of plans) {
    if (symbols.length === 0) continue;
    const needed = getStrategyBarSizes(strategy);
    for (const symbol of normalizeSymbolList([...symbols, ...(strategy.contextSymbols ?? [])])) {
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
