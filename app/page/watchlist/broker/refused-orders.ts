import type { BrokerOrder, RefusedOrder } from '../../../shared/broker-records';
import { isSameSymbol } from '../../../shared/symbols';
import type { BrokerState } from '../desk/states';

const hasStop = ({ auxPrice }: BrokerOrder) => auxPrice !== null;

/** Returns the refused orders to report: entries, and exits that are still missing. */
export function findRefusedOrders({
  trades,
  account,
  activeOrders,
}: Pick<BrokerState, 'trades' | 'account' | 'activeOrders'>): RefusedOrder[] {
  return (trades?.refusedOrders ?? []).filter(({ symbol, action, role }) => {
    if (role === 'parent') return true;
    const isOpen = account?.positions.some(
      (held) =>
        isSameSymbol(held.symbol, symbol) &&
        (action === 'SELL' ? held.position > 0 : held.position < 0),
    );
    const isReplaced = activeOrders.some(
      (order) =>
        isSameSymbol(order.symbol, symbol) &&
        order.action === action &&
        hasStop(order) === (role === 'stop-loss'),
    );
    return isOpen && !isReplaced;
  });
}
