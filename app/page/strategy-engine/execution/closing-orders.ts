/**
 * A position's take-profit and stop-loss wait at the broker. Left there when the strategy closes the
 * position by itself, they would open a new one the other way.
 */
import type { BrokerOrder } from '../../../shared/broker-records';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { hasOrderEnded } from '../../../shared/submitted-orders';
import type { ExecutionApi } from './execution-api';

const LOOK_AGAIN_MS = 250;
const MAX_LOOKS = 20;

/** Of a take-profit and a stop-loss only one will trade. */
function countShares(orders: readonly BrokerOrder[]): number {
  const groups = new Map<BrokerOrder['orderId'], number>();
  for (const { parentId, orderId, remaining } of orders) {
    const group = parentId ?? orderId;
    groups.set(group, Math.max(remaining, groups.get(group) ?? 0));
  }
  return [...groups.values()].reduce((sum, shares) => sum + shares, 0);
}

/**
 * The orders that must be taken back before an exit may go out: none while the position is large
 * enough for all. Null when it can't take their place, because it would leave a part unguarded.
 */
export function findReplacedOrders(
  { side, orderType, lockCapturedPrice, quantity }: StrategyOrderIntent,
  position: number,
  openOrders: readonly BrokerOrder[],
): readonly BrokerOrder[] | null {
  const openIds = new Set(openOrders.map(({ orderId }) => orderId));
  const closing = openOrders.filter(
    ({ action, status, parentId }) =>
      action.toLowerCase() === side &&
      !hasOrderEnded(status) &&
      // Exits of an entry that waits itself belong to what it will open.
      (parentId === null || !openIds.has(parentId)),
  );
  const held = Math.abs(position);
  if (closing.length === 0 || quantity + countShares(closing) <= held) return [];
  const isClosedAlready = closing.some((order) => order.orderType === 'MKT');
  // With a locked price it may wait for long, too.
  const tradesAtOnce = orderType === 'market' && !lockCapturedPrice;
  return tradesAtOnce && quantity >= held && !isClosedAlready ? closing : null;
}

export const closedByOthers =
  'Other orders at the broker close this position already. Only a market order for all of it can take their place.';

/**
 * Makes an exit fit what the account holds now, and takes back the orders whose place it takes;
 * `onTakenBack` is called before the first of them goes.
 */
export async function fitExit(
  order: StrategyOrderIntent,
  api: ExecutionApi,
  onTakenBack: () => void,
): Promise<StrategyOrderIntent> {
  const { symbol, side, quantity } = order;
  for (let look = 1; look <= MAX_LOOKS; look += 1) {
    const [position, openOrders] = await Promise.all([
      api.readPosition(symbol),
      api.readOpenOrders(symbol),
    ]);
    const closable = side === 'sell' ? position : -position;
    if (closable <= 0) throw new Error('There is no position to close any more.');
    const fitted = { ...order, quantity: Math.min(quantity, closable) };
    const replaced = findReplacedOrders(fitted, position, openOrders);
    if (!replaced) throw new Error(closedByOthers);
    // A broker may go on listing for long what it has agreed to cancel.
    const isLeaving = replaced.every(({ status }) => /^pending_?cancel$/i.test(status));
    if (replaced.length === 0 || (isLeaving && look === MAX_LOOKS)) return fitted;
    if (look === 1) {
      onTakenBack();
      // What the broker lists counts, not what it answers: one exit may take the other along.
      await Promise.allSettled(replaced.map(({ orderId }) => api.cancelOrder(orderId)));
    }
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
  throw new Error('The exits that wait at the broker could not be taken back.');
}
