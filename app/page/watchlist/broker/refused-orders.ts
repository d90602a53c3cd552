import type { RefusedOrder } from '../../../shared/broker-records';
import { countMissingShares } from '../../../shared/missing-exits';
import type { BrokerState } from '../desk/states';

/** Returns the refused orders to report: entries, and exits with the shares that still miss them. */
export function findRefusedOrders({
  trades,
  account,
  activeOrders,
}: Pick<BrokerState, 'trades' | 'account' | 'activeOrders'>): RefusedOrder[] {
  const state = { positions: account?.positions ?? [], openOrders: activeOrders };
  return (trades?.refusedOrders ?? [])
    .map((order) =>
      order.role === 'parent' ? order : { ...order, quantity: countMissingShares(order, state) },
    )
    .filter(({ quantity }) => quantity > 0);
}
