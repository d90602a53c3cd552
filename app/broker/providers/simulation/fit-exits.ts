import { coverOf, isLeg, shrinkExits, sortByProtection } from '../../../shared/exit-cover';
import { canonicalSymbol } from '../../../shared/symbols';
import { isOpen, toBrokerOrder } from './order-records';
import type { SimulationState } from './state';

/**
 * Reduces or cancels the working exits of a position, after it was changed by hand from
 * `before` shares. A larger one would open a position in the opposite direction.
 */
export function fitExits(
  state: SimulationState,
  symbol: string,
  before: number,
  time: string,
): void {
  if (before === 0) return;
  const position = state.positions[canonicalSymbol(symbol)]?.quantity ?? 0;
  const positions = [{ symbol, position, marketPrice: null }];
  const openOrders = state.orders.filter(isOpen).map(toBrokerOrder);
  const { held, exits } = coverOf({ positions, openOrders }, symbol, before > 0 ? 'sell' : 'buy');
  const legs = sortByProtection(exits.filter(isLeg));
  for (const { order, quantity } of shrinkExits(held, legs)) {
    const index = state.orders.findIndex(({ orderId }) => orderId === order.orderId);
    const change = quantity > 0 ? { quantity } : { status: 'Cancelled' as const };
    state.orders[index] = { ...state.orders[index]!, ...change, updatedAt: time };
  }
}
