import type { StrategyContext } from '../../../shared/strategy-context';
import { isEntryPending } from '../orders/order-reference';
import { findPosition, positionOf } from '../orders/position';
import type { Holding } from './saved-state';

/**
 * Returns what the account holds of the symbol, or is about to buy for the strategy. Undefined while
 * its positions, orders or owners aren't known.
 */
export function findHolding(
  strategyId: string,
  context: StrategyContext,
): Omit<Holding, 'since'> | null | undefined {
  const { accountStatus, accountName, openOrders, ownPosition, strategyShares } = context;
  const isKnown = accountStatus === 'loaded' && strategyShares !== null;
  if (!isKnown || !accountName || !openOrders) return undefined;
  const quantity = positionOf(context);
  const isEntering = isEntryPending(context, strategyId);
  if (quantity === 0 && !isEntering) return null;
  const averageCost = (quantity && findPosition(context)?.averageCost) || null;
  return { quantity, averageCost, isOwn: isEntering || ownPosition !== null };
}
