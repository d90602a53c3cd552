/*
 * Cancels and modifies orders in the simulation's state. Both operations find the order by id,
 * refuse it if its status doesn't allow the change, and then replace `state.orders` with a new
 * array in which the affected orders are copies. A modification also checks buying power before it
 * writes, and matches the symbol's orders against the last price afterwards.
 */
import { codedText } from '../../../shared/coded-texts';
import { InvalidInputError, NotFoundError } from '../../../shared/errors';
import { changePrice } from '../../order-prices';
import type { OrderTerms } from '../broker-account';
import { assertBuyingPower } from './buying-power';
import { LOWEST_PRICE } from './figures';
import { matchOrders } from './matching';
import { isOpen } from './order-records';
import { getTradablePrice } from './prices';
import type { SimulationContext, SimulationOrder, SimulationState } from './state';

function findOrder(state: SimulationState, orderId: string): SimulationOrder {
  const order = state.orders.find((candidate) => candidate.orderId === orderId);
  if (!order) throw new NotFoundError(codedText('SIMULATION_NO_ORDER', { id: orderId }));
  return order;
}

/** Cancelling an entry cancels its exits. Cancelling one exit leaves the other open. */
export function cancelOrder(state: SimulationState, orderId: string, time: string): void {
  const order = findOrder(state, orderId);
  if (!isOpen(order)) {
    throw new InvalidInputError(
      codedText('SIMULATION_ORDER_ENDED', { id: orderId, status: order.status }),
    );
  }
  // Orders that have already ended keep their status and their `updatedAt`, by which
  // `listDailyTrades` dates them.
  state.orders = state.orders.map((other) =>
    (other === order || other.parentId === orderId) && isOpen(other)
      ? { ...other, status: 'Cancelled', updatedAt: time }
      : other,
  );
}

/**
 * Uses the limit price, or else the stop price: 10 shares with a limit of 50 and a stop of 48 cost
 * 500. An order with neither counts as 0.
 */
function computeCost({ quantity, limitPrice, stopPrice }: SimulationOrder): number {
  return quantity * (limitPrice ?? stopPrice ?? 0);
}

/** Returns the changed order after matching it against the last price. */
export function modifyOrder(
  state: SimulationState,
  orderId: string,
  { price, quantity: wanted }: OrderTerms,
  context: SimulationContext,
): SimulationOrder {
  const order = findOrder(state, orderId);
  // Stricter than `isOpen`: a `Held` order can be cancelled but not modified.
  if (order.status !== 'Submitted') {
    const values = { id: orderId, status: order.status };
    throw new InvalidInputError(codedText('SIMULATION_ORDER_FIXED', values));
  }
  if (price === null && wanted === null) {
    throw new InvalidInputError('Price or quantity is required for simulation order modification.');
  }
  const quantity = wanted ?? order.quantity;
  if (quantity < 1) throw new InvalidInputError(codedText('SIMULATION_BAD_QUANTITY'));
  if (price !== null && price < LOWEST_PRICE) {
    throw new InvalidInputError(codedText('SIMULATION_BAD_PRICE'));
  }

  const priced = price === null ? order : { ...order, ...changePrice(order, price) };
  // A triggered order waits for its new trigger again.
  const triggered = order.triggered && priced.stopPrice === order.stopPrice;
  // This is still a copy. The order list stays as it was if the buying power check below throws.
  const changed = { ...priced, triggered, quantity, updatedAt: context.time };
  // Raising an entry from 10 to 12 shares at 50 takes its cost from 500 to 600, so it is checked.
  // Cutting it to 8 isn't. The division gives the price per share, and `quantity` is at least 1
  // here.
  if (order.role === 'parent' && computeCost(changed) > computeCost(order)) {
    assertBuyingPower(state, changed, computeCost(changed) / quantity, context);
  }
  state.orders = state.orders.map((other) => {
    if (other === order) return changed;
    if (other.parentId !== orderId || quantity === order.quantity) return other;
    // An exit for the full quantity follows its entry, and no exit stays larger than its entry.
    const follows = other.quantity === order.quantity || other.quantity > quantity;
    // Take an entry of 10 with exits of 10 and 4. Changed to 6, the exits become 6 and 4. Changed
    // to 3, both become 3. Raised to 15, they become 15 and 4.
    return follows ? { ...other, quantity } : other;
  });
  // Without a tradable price the changed order simply waits.
  const marketPrice = getTradablePrice(state, order.symbol, context.time);
  if (marketPrice !== null) matchOrders(state, order.symbol, marketPrice, context);
  // Looks the order up again, because matching may have replaced the object in `state.orders` and
  // `changed` would then be out of date.
  return findOrder(state, orderId);
}
