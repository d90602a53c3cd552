import type { ClientStrategyDocument } from '../../shared/client-strategies';
import { findSymbolProblem } from '../../shared/client-strategy-symbols';
import { resolveRunScopeSymbols, type RunScopeOptions } from '../../shared/run-scope';
import type { EnteredSymbols, StrategyPlan } from './types';

/**
 * Returns where each strategy runs: on the symbols of its scope, and on those where it still has
 * shares to look after.
 */
export function planStrategies(
  documents: readonly ClientStrategyDocument[],
  scope: RunScopeOptions = {},
  entered: EnteredSymbols = {},
): StrategyPlan[] {
  return documents.map((strategy) => {
    const isRunning = strategy.status === 'active' && findSymbolProblem(strategy) === null;
    if (!isRunning) return { strategy, symbols: [], exitsOnly: [] };
    const own = resolveRunScopeSymbols(strategy, scope);
    const exitsOnly = (entered[strategy.id] ?? []).filter((symbol) => !own.includes(symbol));
    return { strategy, symbols: [...own, ...exitsOnly], exitsOnly };
  });
}
