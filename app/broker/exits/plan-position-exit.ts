import type { BrokerOrder } from '../../shared/broker-records';
import { countExitShares } from '../../shared/exit-orders';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { countClosable, findClosingOrders, isMarketOrder, type ExitPlan } from './closing-orders';

export interface ExitTerms extends Pick<ManualOrderPayload, 'side' | 'orderType' | 'limitPrice'> {
  /** Null closes everything that is left. */
  quantity: number | null;
  /** Whether the exit may replace the orders that protect the position. */
  canFillAtOnce: boolean;
}

/** Of one symbol. */
export interface Holding {
  /** Negative is short. */
  position: number;
  openOrders: readonly BrokerOrder[];
}

/**
 * Plans the exit of a position that belongs to no strategy in particular. Left open, its take-profit
 * and stop-loss would open a position in the opposite direction, so they have to leave room for the
 * exit, or give way to it.
 */
export function planPositionExit(
  { side, orderType, quantity, limitPrice, canFillAtOnce }: ExitTerms,
  { position, openOrders }: Holding,
): ExitPlan {
  const held = countClosable(side, position);
  if (held === 0) return { obstacle: 'noPosition' };

  const closing = findClosingOrders(side, openOrders);
  const resting = closing.filter((order) => !isMarketOrder(order));
  const left = Math.max(0, held - countExitShares(closing.filter(isMarketOrder)));
  const wanted = Math.min(quantity ?? left, left);
  const isResting = resting.some(
    (order) =>
      orderType === 'limit' &&
      order.orderType === 'LMT' &&
      order.lmtPrice === limitPrice &&
      order.remaining >= wanted,
  );
  if (wanted === 0 || isResting) return { obstacle: 'alreadyExiting' };

  if (wanted + countExitShares(resting) <= left) return { quantity: wanted, replaced: [] };
  if (!canFillAtOnce || wanted < left) return { obstacle: 'ordersWaiting' };
  // The rest of a partly filled entry would open a position that nothing protects.
  const entries = openOrders.filter(({ orderId }) =>
    resting.some(({ parentId }) => parentId === orderId),
  );
  return { quantity: wanted, replaced: [...entries, ...resting] };
}
