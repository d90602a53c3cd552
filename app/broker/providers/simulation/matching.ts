/** When a resting order fills. */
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
 * What a price of the market does to an order, or null for nothing. A stop order may be triggered
 * by a price that is already beyond its limit, and then waits for one within.
 */
export function judgeOrder(order: SimulationOrder, price: number): 'fill' | 'trigger' | null {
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
 * Brings a price to all orders in the symbol. Exits stand behind their order, so those that its
 * fill sets free meet the same price.
 */
export function matchOrders(
  state: SimulationState,
  symbol: string,
  price: number,
  context: SimulationContext,
): void {
  // Fills replace orders further down the list: each is read when its turn comes.
  for (const [index, order] of state.orders.entries()) {
    if (!isSameSymbol(order.symbol, symbol)) continue;
    const reaction = judgeOrder(order, price);
    if (reaction === 'fill') fillOrder(state, order, price, context);
    if (reaction === 'trigger') {
      state.orders[index] = { ...order, triggered: true, updatedAt: context.time };
    }
  }
}
