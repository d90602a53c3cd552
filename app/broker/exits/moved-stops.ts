import type { BrokerOrder, DailyTradesSnapshot } from '../../shared/broker-records';
import { countShares, isLeg, isOnSide, isStopOrder } from '../../shared/exit-cover';
import { findOrderDay, findOwnShares, isOrderOf } from '../../shared/strategy-order-rules';
import type { PositionExit } from './plan-exit';

/**
 * Returns the stop orders of a client strategy that a new one takes the place of. "Each morning, a stop at
 * yesterday's low": those of earlier days. Today's may be for other shares, but together for no more than the
 * strategy holds. One for more than that is for the account's.
 */
export function listMovedStops(
  { payload, execution }: PositionExit,
  quantity: number | null,
  openOrders: readonly BrokerOrder[],
  strategyShares: DailyTradesSnapshot['strategyShares'],
): BrokerOrder[] {
  if (payload.orderType !== 'stop' || !execution) return [];
  const { strategyId, asksOnce } = execution;
  const { symbol, side, orderRef } = payload;
  const earlier = openOrders.filter(
    (order) =>
      isStopOrder(order) &&
      isOnSide(order, side) &&
      isOrderOf(strategyId, order.orderRef) &&
      !isLeg(order),
  );
  const held = Math.abs(findOwnShares(strategyShares, { strategyId, symbol })?.shares ?? 0);
  const wanted = quantity ?? Infinity;
  const isForSame = asksOnce && wanted <= held && countShares(earlier) + wanted > held;
  const isOfEarlierDay = (order: BrokerOrder) =>
    findOrderDay(order.orderRef) < findOrderDay(orderRef);
  return isForSame ? earlier : earlier.filter(isOfEarlierDay);
}
