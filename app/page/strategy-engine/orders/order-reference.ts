import type { BrokerOrder } from '../../../shared/broker-records';
import { isLeg } from '../../../shared/exit-cover';
import { findOrderEnd } from '../../../shared/order-day-end';
import { roundToTick } from '../../../shared/price-decimals';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import { isAgainstPosition, positionOf } from './position';

/** Returns the price for which an order waits, rounded as the server does. */
export const waitingPriceOf = ({
  orderType,
  stopPrice = null,
  limitPrice = null,
}: StrategyOrderIntent): number | null =>
  roundToTick({ market: null, stop: stopPrice, limit: limitPrice }[orderType]);

/** Whether an order at the broker waits for the same price as this one. */
export const isAtPriceOf = (
  { auxPrice, lmtPrice }: BrokerOrder,
  order: StrategyOrderIntent,
): boolean => (auxPrice || lmtPrice || null) === waitingPriceOf(order);

/**
 * Returns the earlier orders of the strategy that may still open or enlarge a position. Those of an earlier day
 * don't: the server cancels them before it sends another one.
 */
export function listPendingEntries(context: StrategyContext, strategyId: string): BrokerOrder[] {
  const position = positionOf(context);
  const orders = context.openOrders ?? [];
  /** Only entries have exits of their own. The user may hold the opposite position. */
  const hasExits = ({ orderId }: BrokerOrder) => orders.some((leg) => leg.parentId === orderId);
  return orders.filter(
    (order) =>
      !isLeg(order) &&
      isOrderOf(strategyId, order.orderRef) &&
      Date.parse(context.runtime.generatedAt) < (findOrderEnd(order) ?? Infinity) &&
      (hasExits(order) || !isAgainstPosition(order.action === 'BUY' ? 'buy' : 'sell', position)),
  );
}

export const isEntryPending = (context: StrategyContext, strategyId: string): boolean =>
  listPendingEntries(context, strategyId).length > 0;
