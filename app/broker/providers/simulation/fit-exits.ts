import { isExitOrder } from '../../../shared/exit-orders';
import { canonicalSymbol, isSameSymbol } from '../../../shared/symbols';
import type { SimulationOrder, SimulationState } from './state';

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
  const held = state.positions[canonicalSymbol(symbol)]?.quantity ?? 0;
  const side = before > 0 ? 'sell' : 'buy';
  let left = held * before > 0 ? Math.floor(Math.abs(held)) : 0;
  /** What each group of one-cancels-other orders may trade. */
  const shares = new Map<string, number>();

  function fit(order: SimulationOrder): SimulationOrder {
    const isClosing =
      order.status === 'Submitted' &&
      isExitOrder(order) &&
      order.side === side &&
      isSameSymbol(order.symbol, symbol);
    if (!isClosing || before === 0) return order;
    const group = order.ocaGroupId ?? order.orderId;
    if (!shares.has(group)) {
      shares.set(group, Math.min(order.quantity, left));
      left -= shares.get(group)!;
    }
    const quantity = Math.min(order.quantity, shares.get(group)!);
    if (quantity === order.quantity) return order;
    const change = quantity > 0 ? { quantity } : { status: 'Cancelled' as const };
    return { ...order, ...change, updatedAt: time };
  }
  state.orders = state.orders.map(fit);
}
