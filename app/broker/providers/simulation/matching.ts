/** Matches open orders against market prices. */
import type { OrderSide } from '../../../shared/manual-orders';
import { isSameSymbol } from '../../../shared/symbols';
import { fillOrder } from './fills';
import type { SimulationContext, SimulationOrder, SimulationState } from './state';

function isWithinLimit(side: OrderSide, limitPrice: number, price: number): boolean {
  return side === 'buy' ? price <= limitPrice : price >= limitPrice;
}

function isTriggered({ side, triggered, stopPrice }: SimulationOrder, price: number): boolean {
  if (triggered) return true;
  if (stopPrice === null) return false;
  return side === 'buy' ? price >= stopPrice : price <= stopPrice;
}

/**
 * Returns what a market price does to an order, or null for nothing. A price that triggers a stop
 * order may be beyond its limit already; the order then waits for one within the limit.
 */
export function evaluateOrder(order: SimulationOrder, price: number): 'fill' | 'trigger' | null {
  const { status, orderType, side, limitPrice, triggered } = order;
  if (status !== 'Submitted') return null;
  switch (orderType) {
    case 'market':
      return 'fill';
    case 'limit':
      return limitPrice !== null && isWithinLimit(side, limitPrice, price) ? 'fill' : null;
    case 'stop':
      if (!isTriggered(order, price)) return null;
      if (limitPrice === null || isWithinLimit(side, limitPrice, price)) return 'fill';
      return triggered ? null : 'trigger';
  }
}

/**
 * Matches all orders in the symbol against a price. Exits come after their entry in the list, so
 * exits activated by its fill are matched against the same price.
 */
export function matchOrders(
  state: SimulationState,
  symbol: string,
  price: number,
  context: SimulationContext,
): void {
  // A fill replaces orders later in the list, so each is read only when its turn comes.
  for (const [index, order] of state.orders.entries()) {
    if (!isSameSymbol(order.symbol, symbol)) continue;
    const reaction = evaluateOrder(order, price);
    if (reaction === 'fill') fillOrder(state, order, price, context);
    if (reaction === 'trigger') {
      state.orders[index] = { ...order, triggered: true, updatedAt: context.time };
    }
  }
}
