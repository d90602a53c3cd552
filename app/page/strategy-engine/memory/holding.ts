import type { StrategyContext } from '../../../shared/strategy-context';
import { isEntryPending } from '../orders/order-reference';
import { findPosition, positionOf } from '../orders/position';
import type { Holding } from './saved-state';

/**
 * Returns what the account holds of the symbol, or is about to buy for the strategy. Undefined while
 * its positions or orders aren't known.
 */
export function findHolding(
  strategyId: string,
  context: StrategyContext,
): Omit<Holding, 'since'> | null | undefined {
  const { accountStatus, accountName, openOrders, ownPosition } = context;
  if (accountStatus !== 'loaded' || !accountName || !openOrders) return undefined;
  const quantity = positionOf(context);
  const isEntering = isEntryPending(context, strategyId);
  if (quantity === 0 && !isEntering) return null;
  const averageCost = (quantity && findPosition(context)?.averageCost) || null;
  return { quantity, averageCost, isOwn: isEntering || ownPosition !== null };
}
