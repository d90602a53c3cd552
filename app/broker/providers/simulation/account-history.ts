/**
 * The orders and fills of earlier days. They move from the account to a file that only grows, so
 * that saving the account takes as long after years as on its first day.
 */
import { addDays } from '../../../shared/calendar-dates';
import { isOpen } from './order-records';
import { dateOf, type SimulationState } from './state';

export type AccountHistory = Pick<SimulationState, 'epochId' | 'orders' | 'executions'>;

/**
 * Removes what ended before yesterday, in place, and returns it. An entry stays as long as one of
 * its exits is open. Yesterday stays, too: with a clock that is a few hours ahead, today's fills
 * would leave the account, and be missing in its daily P&L once the clock is right.
 */
export function takeHistory(state: SimulationState): AccountHistory {
  const yesterday = addDays(dateOf(state.updatedAt), -1);
  const { epochId, orders, executions } = state;
  const openOrders = orders.filter(isOpen);
  const needed = new Set(openOrders.flatMap(({ orderId, parentId }) => [orderId, parentId]));
  const isOld = ({ orderId, updatedAt }: SimulationState['orders'][number]) =>
    !needed.has(orderId) && dateOf(updatedAt) < yesterday;
  const isOldFill = ({ execTime }: SimulationState['executions'][number]) =>
    dateOf(execTime) < yesterday;
  state.orders = orders.filter((order) => !isOld(order));
  state.executions = executions.filter((fill) => !isOldFill(fill));
  return { epochId, orders: orders.filter(isOld), executions: executions.filter(isOldFill) };
}
