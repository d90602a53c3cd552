import type { BrokerOrder } from '../../shared/broker-records';
import { countExitShares, exitGroupOf, isStopOrder } from '../../shared/exit-orders';
import type { ManualOrderPayload, OrderSide } from '../../shared/manual-orders';
import {
  countClosable,
  findClosingOrders,
  isEntryAgainst,
  isMarketOrder,
  makeRoom,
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
 * Returns how late each order is to give way: the nearer the stop-loss of its bracket is, the later.
 * That of an entry which still fills is last, since it can't be reduced.
 */
function rateProtection(side: OrderSide, openOrders: readonly BrokerOrder[]) {
  const direction = side === 'sell' ? 1 : -1;
  return (order: BrokerOrder): number =>
    openOrders.some(({ orderId }) => orderId === order.parentId)
      ? Number.MAX_VALUE
      : openOrders
          .filter((one) => isStopOrder(one) && exitGroupOf(one) === exitGroupOf(order))
          .map(({ auxPrice }) => direction * (auxPrice ?? 0))
          .reduce((nearest, price) => Math.max(nearest, price), -Number.MAX_VALUE);
}

/**
 * Plans the exit of a client strategy, or of nobody in particular. Left as they are, the take-profit
 * and stop-loss of the same shares would sell others, or open a position in the opposite direction.
 * So they give way to the exit: those of the strategy first, then those that protect least. An exit of
 * the whole position also ends the strategy's open entries, which would open it again.
 */
export function planPositionExit(
  { side, orderType, quantity, limitPrice, canFillAtOnce }: ExitTerms,
  { position, openOrders, isOwn }: Holding,
): ExitPlan {
  const held = countClosable(side, position);
  if (held === 0 || quantity === 0) return { obstacle: 'NO_POSITION_LEFT' };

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
  if (wanted === 0 || isResting) return { obstacle: 'ALREADY_EXITING' };

  const own = resting.filter(isOwn);
  const ownEntries =
    canFillAtOnce && wanted === left
      ? openOrders.filter((order) => isOwn(order) && isEntryAgainst(order, side))
      : [];
  const surplus = countExitShares(resting) - (left - wanted);
  const shares = Math.max(surplus, Math.min(wanted, countExitShares(own)));
  if (shares <= 0) return { quantity: wanted, replaced: ownEntries, reduced: [] };
  if (!canFillAtOnce) return { obstacle: 'EXITS_IN_THE_WAY' };
  const protection = rateProtection(side, openOrders);
  const others = resting
    .filter((order) => !own.includes(order))
    .toSorted((first, second) => protection(first) - protection(second));
  const room = makeRoom(shares, [...own, ...others], openOrders);
  if (!room) return { obstacle: 'EXITS_NOT_CANCELLED' };
  const replaced = [...new Set([...ownEntries, ...room.replaced])];
  return { quantity: wanted, replaced, reduced: room.reduced };
}
