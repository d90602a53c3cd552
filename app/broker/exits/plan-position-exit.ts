import type { BrokerOrder } from '../../shared/broker-records';
import { countExitShares } from '../../shared/exit-orders';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import {
  countClosable,
  findClosingOrders,
  isMarketOrder,
  makeRoom,
  noRoom,
  type ExitPlan,
} from './closing-orders';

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
  /** Whether the order protects the shares that the strategy itself has bought. */
  isOwn: (order: BrokerOrder) => boolean;
}

/**
 * Plans the exit of a client strategy, or of nobody in particular. Left as they are, the take-profit
 * and stop-loss of the same shares would sell others, or open a position in the opposite direction.
 * So they give way to the exit: those of the strategy first.
 */
export function planPositionExit(
  { side, orderType, quantity, limitPrice, canFillAtOnce }: ExitTerms,
  { position, openOrders, isOwn }: Holding,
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

  const own = resting.filter(isOwn);
  const surplus = countExitShares(resting) - (left - wanted);
  const shares = Math.max(surplus, Math.min(wanted, countExitShares(own)));
  if (shares <= 0) return { quantity: wanted, ...noRoom };
  const inTurn = [...own, ...resting.filter((order) => !own.includes(order))];
  const room = canFillAtOnce ? makeRoom(shares, inTurn, openOrders) : null;
  return room ? { quantity: wanted, ...room } : { obstacle: 'ordersWaiting' };
}
