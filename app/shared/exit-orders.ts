/** Orders that exist to close a position: the exits of a bracket, and stop-losses put back alone. */
import type { BrokerOrder } from './broker-records';

const RESTORED_STOP_ENDING = '-SL';

/** Returns the reference of a stop-loss that is sent on its own, for the entry with `reference`. */
export function toStopReference(reference: string): string {
  return reference.endsWith(RESTORED_STOP_ENDING) ? reference : reference + RESTORED_STOP_ENDING;
}

export function isExitOrder({ role, orderRef }: Pick<BrokerOrder, 'role' | 'orderRef'>): boolean {
  return role !== 'parent' || (orderRef?.endsWith(RESTORED_STOP_ENDING) ?? false);
}

/** Any kind of stop order, trailing ones too. A market-if-touched order also has a trigger. */
export const isStopOrder = ({ orderType }: Pick<BrokerOrder, 'orderType'>) =>
  /^(STP|TRAIL)/.test(orderType);

/** The exits of an unfilled entry protect nothing yet. */
export const isActiveExit = ({ parentId }: BrokerOrder, openOrders: readonly BrokerOrder[]) =>
  !openOrders.some(({ orderId, filled }) => orderId === parentId && filled === 0);

/** Names the group of one-cancels-other exits that an order belongs to. */
export const exitGroupOf = ({ parentId, orderId }: BrokerOrder) => parentId ?? orderId;

/** A take-profit and its stop-loss are one-cancels-other, so they count once. */
export function countExitShares(orders: readonly BrokerOrder[]): number {
  const groups = new Map<BrokerOrder['orderId'], number>();
  for (const order of orders) {
    const group = exitGroupOf(order);
    groups.set(group, Math.max(order.remaining, groups.get(group) ?? 0));
  }
  return [...groups.values()].reduce((sum, shares) => sum + shares, 0);
}
