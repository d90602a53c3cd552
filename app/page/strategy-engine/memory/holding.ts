import type { StrategyContext } from '../../../shared/strategy-context';
import { isEntryPending } from '../orders/order-reference';
import { positionOf } from '../orders/position';
import type { Holding } from './saved-state';

/**
 * Returns what the account holds of the symbol, or is about to buy for the strategy. Undefined while
 * its positions or orders aren't known.
 */
export function findHolding(
  strategyId: string,
  context: StrategyContext,
): Omit<Holding, 'since'> | null | undefined {
  if (context.accountStatus !== 'loaded' || !context.accountName) return undefined;
  const quantity = positionOf(context);
  if (quantity !== 0) return { quantity, averageCost: context.position?.averageCost ?? null };
  if (isEntryPending(context, strategyId)) return { quantity, averageCost: null };
  return context.openOrders ? null : undefined;
}
