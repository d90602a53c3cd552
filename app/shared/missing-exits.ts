import type { BrokerOrder, BrokerPosition, RefusedOrder } from './broker-records';
import { isActiveExit, isStopOrder } from './exit-orders';
import { isSameSymbol } from './symbols';

interface AccountState {
  positions: readonly BrokerPosition[];
  openOrders: readonly BrokerOrder[];
}

/**
 * Returns how many of the shares of missing exits nothing protects: none once they are closed, or
 * covered by other exits of their kind. All must be for the same symbol, side and role.
 */
export function countMissingShares(
  exits: readonly RefusedOrder[],
  { positions, openOrders }: AccountState,
): number {
  const [first] = exits;
  if (!first) return 0;
  const { symbol, action, role } = first;
  const position = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
  const held = Math.max(0, action === 'SELL' ? position : -position);
  const covered = openOrders
    .filter(
      (order) =>
        isSameSymbol(order.symbol, symbol) &&
        order.action === action &&
        isStopOrder(order) === (role === 'stop-loss') &&
        isActiveExit(order, openOrders),
    )
    .reduce((sum, { remaining }) => sum + remaining, 0);
  const missing = exits.reduce((sum, { quantity }) => sum + quantity, 0);
  return Math.min(missing, Math.max(0, held - covered));
}
