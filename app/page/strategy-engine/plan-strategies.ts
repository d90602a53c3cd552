import type { DailyTradesSnapshot } from '../../shared/broker-records';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import { findSymbolProblem } from '../../shared/client-strategy-symbols';
import { resolveRunScopeSymbols, type RunScopeOptions } from '../../shared/run-scope';
import { readOwner, toOwner } from '../../shared/strategy-order-rules';
import { isSameSymbol } from '../../shared/symbols';
import type { StrategyPlan } from './types';

/** A symbol that a strategy has bought, or is about to. */
interface OwnSymbol {
  owner: string | undefined;
  symbol: string;
}

/** Returns where strategies hold shares of their own, or have open orders. */
export const listOwnSymbols = ({
  strategyShares,
  openOrders,
}: Pick<DailyTradesSnapshot, 'strategyShares' | 'openOrders'>): OwnSymbol[] => [
  ...(strategyShares ?? []).map(({ strategyId: owner, symbol }) => ({ owner, symbol })),
  ...openOrders.map(({ orderRef, symbol }) => ({ owner: readOwner(orderRef), symbol })),
];

/**
 * Returns where each strategy runs: on the symbols of its scope, and on those where it still has
 * shares to look after. One that needs the user's consent, or may need it, runs only there.
 */
export function planStrategies(
  documents: readonly ClientStrategyDocument[],
  scope: RunScopeOptions = {},
  ownSymbols: readonly OwnSymbol[] = [],
  needsConsent: (strategy: ClientStrategyDocument) => boolean | undefined = () => false,
): StrategyPlan[] {
  return documents.map((strategy) => {
    const isRunning = strategy.status === 'active' && findSymbolProblem(strategy) === null;
    if (!isRunning) return { strategy, symbols: [], exitsOnly: [], awaitsConsent: false };
    const consent = needsConsent(strategy);
    const symbols = consent === false ? resolveRunScopeSymbols(strategy, scope) : [];
    const exitsOnly = ownSymbols
      .filter(({ owner }) => owner === toOwner(strategy.id))
      .map(({ symbol }) => symbol)
      .filter((symbol) => !symbols.some((one) => isSameSymbol(one, symbol)));
    const all = [...symbols, ...new Set(exitsOnly)];
    return { strategy, symbols: all, exitsOnly, awaitsConsent: consent === true };
  });
}
