import type { BrokerOrder } from '../../shared/broker-records';
import type { OrderSide } from '../../shared/manual-orders';
import type { ExitObstacle } from '../../shared/position-exits';
import { hasOrderEnded } from '../../shared/submitted-orders';

/** What an exit sends, and the orders that it replaces; or why it can't be sent. */
export type ExitPlan =
  { quantity: number; replaced: readonly BrokerOrder[] } | { obstacle: ExitObstacle };

/** Returns the whole shares that an order on this side closes. */
export function countClosable(side: OrderSide, position: number): number {
  return Math.max(0, Math.floor(side === 'sell' ? position : -position));
}

export const isMarketOrder = ({ orderType }: BrokerOrder) => orderType === 'MKT';

export const isOnSide = ({ action }: BrokerOrder, side: OrderSide) => action.toLowerCase() === side;

/** Whether the broker has accepted the order's cancel. It may list the order for long after. */
export const isLeaving = ({ status }: BrokerOrder) => /^pending_?cancel$/i.test(status);

/**
 * Returns the working orders on this side that close the position. The exits of an unfilled entry
 * belong to the position that it will open.
 */
export function findClosingOrders(
  side: OrderSide,
  openOrders: readonly BrokerOrder[],
): BrokerOrder[] {
  const unfilledIds = new Set(
    openOrders.filter(({ filled }) => filled === 0).map(({ orderId }) => orderId),
  );
  return openOrders.filter(
    (order) =>
      isOnSide(order, side) &&
      !hasOrderEnded(order.status) &&
      (order.parentId === null || !unfilledIds.has(order.parentId)),
  );
}
