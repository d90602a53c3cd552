import type { BrokerOrder, BrokerPosition, RefusedOrder } from './broker-records';
import { isSameSymbol } from './symbols';

const isStop = ({ orderType, auxPrice }: BrokerOrder) =>
  auxPrice !== null || orderType.startsWith('TRAIL');

/**
 * Returns how many of an exit's shares nothing protects since the exit was refused: none once they
 * are closed, or covered by other exits of its kind.
 */
export function countMissingShares(
  { symbol, action, role, quantity }: RefusedOrder,
  {
    positions,
    openOrders,
  }: { positions: readonly BrokerPosition[]; openOrders: readonly BrokerOrder[] },
): number {
  const position = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
  const held = Math.max(0, action === 'SELL' ? position : -position);
  const covered = openOrders
    .filter(
      (order) =>
        isSameSymbol(order.symbol, symbol) &&
        order.action === action &&
        isStop(order) === (role === 'stop-loss') &&
        // The exits of an unfilled entry protect nothing yet.
        !openOrders.some(({ orderId, filled }) => orderId === order.parentId && filled === 0),
    )
    .reduce((sum, { remaining }) => sum + remaining, 0);
  return Math.min(quantity, Math.max(0, held - covered));
}
