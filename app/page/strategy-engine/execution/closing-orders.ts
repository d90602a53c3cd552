/**
 * A position's take-profit and stop-loss rest at the broker. If they stayed open after the strategy
 * closed the position, they would open a new one in the opposite direction.
 */
import type { BrokerOrder } from '../../../shared/broker-records';
import type { OrderSide } from '../../../shared/manual-orders';
import type {
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { fillsAtOnce } from '../../../shared/strategy-order-rules';
import { hasOrderEnded } from '../../../shared/submitted-orders';
import { sleep } from '../../foundation/sleep';
import type { ExecutionApi } from './execution-api';

const POLL_INTERVAL_MS = 250;
const MAX_POLLS = 20;

/** A take-profit and its stop-loss are one-cancels-other, so they count once. */
function countShares(orders: readonly BrokerOrder[]): number {
  const groups = new Map<BrokerOrder['orderId'], number>();
  for (const { parentId, orderId, remaining } of orders) {
    const group = parentId ?? orderId;
    groups.set(group, Math.max(remaining, groups.get(group) ?? 0));
  }
  return [...groups.values()].reduce((sum, shares) => sum + shares, 0);
}

function findClosingOrders(
  side: OrderSide,
  openOrders: readonly BrokerOrder[],
): readonly BrokerOrder[] {
  const unfilledIds = new Set(
    openOrders.filter(({ filled }) => filled === 0).map(({ orderId }) => orderId),
  );
  return openOrders.filter(
    ({ action, status, parentId }) =>
      action.toLowerCase() === side &&
      !hasOrderEnded(status) &&
      // The bracket exits of an unfilled entry belong to the position that it will open.
      (parentId === null || !unfilledIds.has(parentId)),
  );
}

/** Whether an order like this exit already rests at the broker, for at least as many shares. */
export function isExitResting(
  { side, orderType, quantity, limitPrice }: StrategyOrderIntent,
  openOrders: readonly BrokerOrder[],
): boolean {
  return findClosingOrders(side, openOrders).some(
    (order) =>
      order.remaining >= quantity &&
      (order.orderType === 'MKT' ||
        (order.orderType === 'LMT' && orderType === 'limit' && order.lmtPrice === limitPrice)),
  );
}

/**
 * Returns the orders to cancel before an exit can be sent: none if the position covers them all.
 * Returns null if replacing them would leave part of the position unprotected.
 */
export function findReplacedOrders(
  { side, quantity }: StrategyOrderIntent,
  position: number,
  openOrders: readonly BrokerOrder[],
  canFillAtOnce: boolean,
): readonly BrokerOrder[] | null {
  const closing = findClosingOrders(side, openOrders);
  const held = Math.abs(position);
  if (closing.length === 0 || quantity + countShares(closing) <= held) return [];
  const isClosedAlready = closing.some((order) => order.orderType === 'MKT');
  if (!canFillAtOnce || quantity < held || isClosedAlready) return null;
  // The rest of a partly filled entry would open a position that nothing protects.
  const entries = openOrders.filter(({ orderId }) =>
    closing.some(({ parentId }) => parentId === orderId),
  );
  return [...entries, ...closing];
}

export const closedByOthers =
  'Other orders at the broker close this position already. Only a market order for all of it can take their place, while the market is open.';

/**
 * Resizes an exit to the current position and cancels the orders that it replaces. `onCancel` is
 * called before the first cancel.
 */
export async function fitExit(
  { payload: order, account }: StrategyExecutionRecord,
  api: ExecutionApi,
  now: number,
  onCancel: () => void,
): Promise<StrategyOrderIntent> {
  const { symbol, side, quantity } = order;
  // Decided once: the session may end while the replaced orders are being cancelled.
  const canFillAtOnce = fillsAtOnce(order, account?.broker, now);
  for (let poll = 1; poll <= MAX_POLLS; poll += 1) {
    // Read the orders first, so that a stop-loss which fills in between shows in the position.
    const openOrders = await api.readOpenOrders(symbol);
    const position = await api.readPosition(symbol, account);
    const closable = side === 'sell' ? position : -position;
    if (closable <= 0) throw new Error('There is no position to close any more.');
    const fitted = { ...order, quantity: Math.min(quantity, closable) };
    const replaced = findReplacedOrders(fitted, position, openOrders, canFillAtOnce);
    if (!replaced) throw new Error(closedByOthers);
    // A broker may keep listing an order long after it accepted the cancel.
    const isLeaving = replaced.every(({ status }) => /^pending_?cancel$/i.test(status));
    if (replaced.length === 0 || (isLeaving && poll === MAX_POLLS)) return fitted;
    if (poll === 1) {
      onCancel();
      // Trust the open orders, not the cancel replies: cancelling one exit may cancel the other.
      await Promise.allSettled(replaced.map(({ orderId }) => api.cancelOrder(orderId)));
    }
    await sleep(POLL_INTERVAL_MS);
  }
  throw new Error('The exits that wait at the broker could not be taken back.');
}
