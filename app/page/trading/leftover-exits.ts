import type { BrokerExecution, BrokerOrder, BrokerPosition } from '../../shared/broker-records';
import { countExitShares, isActiveExit, isExitOrder, isStopOrder } from '../../shared/exit-orders';
import type { ManualOrderRequest } from '../../shared/manual-orders';
import { isSameSymbol } from '../../shared/symbols';
import { parseBrokerTime } from './broker-time';

interface AccountState {
  /** Those that can still fill. */
  orders: readonly BrokerOrder[];
  positions: readonly BrokerPosition[];
  executions: readonly BrokerExecution[];
}

/**
 * Whether a trade has closed the position that the order was there to close: the symbol's last trade
 * was on the same side, and later than the order.
 */
function hasLostPosition(
  { symbol, action, orderTime }: BrokerOrder,
  executions: readonly BrokerExecution[],
): boolean {
  const placedAt = parseBrokerTime(orderTime);
  const last = executions
    .filter((fill) => isSameSymbol(fill.symbol, symbol))
    .toSorted((first, second) => Date.parse(first.execTime) - Date.parse(second.execTime))
    .at(-1);
  return placedAt !== null && last?.action === action && Date.parse(last.execTime) > placedAt;
}

/**
 * Returns the exits that could trade more shares than are left to close. Brokers don't cancel them:
 * one that fills opens a position in the opposite direction.
 */
export function findLeftoverExits({ orders, positions, executions }: AccountState): BrokerOrder[] {
  const entryOf = ({ parentId }: BrokerOrder) =>
    parentId === null ? undefined : orders.find(({ orderId }) => orderId === parentId);
  const active = orders.filter((order) => isActiveExit(order, orders));

  return active.filter((order) => {
    const { symbol, action } = order;
    const held = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
    const isExit =
      isExitOrder(order) || (held === 0 ? hasLostPosition(order, executions) : isStopOrder(order));
    if (!isExit) return false;
    const rivals = active.filter(
      (other) => other.action === action && isSameSymbol(other.symbol, symbol),
    );
    const entries = new Set(rivals.map(entryOf));
    const arriving = [...entries].reduce((sum, entry) => sum + (entry?.remaining ?? 0), 0);
    const closable = Math.max(0, action === 'SELL' ? held : -held);
    // Without a position to close, an ordinary stop order is an entry.
    if (closable === 0 && held !== 0 && !isExitOrder(order)) return false;
    return countExitShares(rivals) > closable + arriving;
  });
}

/**
 * Returns the exits that compete with a closing order for the same shares. Alpaca refuses the order
 * because of them.
 */
export function findRivalExits(
  { symbol, side, quantity }: Pick<ManualOrderRequest, 'symbol' | 'side' | 'quantity'>,
  position: number,
  orders: readonly BrokerOrder[],
): BrokerOrder[] {
  const closable = side === 'sell' ? position : -position;
  const exits = orders.filter(
    (order) =>
      order.action.toLowerCase() === side &&
      isSameSymbol(order.symbol, symbol) &&
      (isExitOrder(order) || isStopOrder(order)) &&
      isActiveExit(order, orders),
  );
  return closable > 0 && countExitShares(exits) + quantity > closable ? exits : [];
}
