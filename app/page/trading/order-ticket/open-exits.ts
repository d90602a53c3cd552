import type { BrokerOrder } from '../../../shared/broker-records';
import type { OrderSide } from '../../../shared/manual-orders';
import { isSameSymbol } from '../../../shared/symbols';
import type { OrderEditRequest } from '../types';
import { movablePriceOf } from '../working-orders';
import type { TicketHost } from './order-logic';

/**
 * Returns the open exits that could trade more shares than a closing order leaves. Brokers don't
 * cancel them: one that fills later opens a position in the opposite direction. Alpaca refuses the
 * closing order instead.
 */
export function findOpenExits(
  { symbol, openPositionQuantity: held, openOrders }: TicketHost,
  { side, quantity }: { side: OrderSide; quantity: number },
): BrokerOrder[] {
  const position = held ?? 0;
  const isAdding = side === 'sell' ? position < 0 : position > 0;
  if (isAdding) return [];
  const unfilledIds = new Set(
    openOrders.filter(({ filled }) => filled === 0).map(({ orderId }) => orderId),
  );
  const exits = openOrders.filter(
    ({ action, parentId, role, ...order }) =>
      isSameSymbol(order.symbol, symbol) &&
      action === side.toUpperCase() &&
      // The position may be gone, or lag behind its fill. Other orders then count as entries.
      (position !== 0 || role !== 'parent') &&
      // The exits of an unfilled entry are inactive.
      (parentId === null || !unfilledIds.has(parentId)),
  );
  // Only one of a bracket's two exits can fill.
  const parents = exits.map(({ parentId }) => parentId);
  const shares = exits
    .filter(({ parentId }, index) => parentId === null || parents.indexOf(parentId) === index)
    .reduce((sum, { remaining }) => sum + remaining, 0);
  return shares > Math.abs(position) - quantity ? exits : [];
}

/** Returns the exits of a waiting entry that don't fit its new price, such as a stop above a buy. */
export function findPassedExits(
  openOrders: BrokerOrder[],
  { orderId, action }: Pick<OrderEditRequest, 'orderId' | 'action'>,
  entryPrice: number,
): BrokerOrder[] {
  return openOrders.filter((order) => {
    const price = movablePriceOf(order);
    if (order.parentId !== orderId || !price) return false;
    const isAbove = price >= entryPrice;
    return order.role === 'stop-loss'
      ? isAbove === (action === 'BUY')
      : isAbove !== (action === 'BUY');
  });
}
