import type { BrokerOrder, DailyTradesSnapshot } from '../../shared/broker-records';
import { countExitShares, exitGroupOf, isActiveExit } from '../../shared/exit-orders';
import type { OrderSide } from '../../shared/manual-orders';
import { hasOrderEnded } from '../../shared/submitted-orders';

/** Returns the whole shares that an order on this side closes. */
export function countClosable(side: OrderSide, position: number): number {
  return Math.max(0, Math.floor(side === 'sell' ? position : -position));
}

export const isMarketOrder = ({ orderType }: BrokerOrder) => orderType === 'MKT';

export const isOnSide = ({ action }: Pick<BrokerOrder, 'action'>, side: OrderSide) =>
  action.toLowerCase() === side;

/** Whether the broker has accepted the order's cancel. Until that is done, the order may fill. */
export const isLeaving = ({ status }: BrokerOrder) => /^pending_?cancel$/i.test(status);

/**
 * Returns the working orders on this side that close the position. The exits of an unfilled entry
 * belong to the position that it will open, and those of a partly filled one close what it has
 * opened.
 */
export function findClosingOrders(
  side: OrderSide,
  openOrders: readonly BrokerOrder[],
): BrokerOrder[] {
  return openOrders
    .filter(
      (order) =>
        isOnSide(order, side) && !hasOrderEnded(order.status) && isActiveExit(order, openOrders),
    )
    .map((order) => {
      const entry = openOrders.find(({ orderId }) => orderId === order.parentId);
      const opened = entry ? Math.max(0, entry.filled - order.filled) : Infinity;
      return order.remaining > opened ? { ...order, remaining: opened } : order;
    });
}

/** Whether the order opens a position, or enlarges it, that orders on this side close. */
export const isEntryAgainst = (order: BrokerOrder, side: OrderSide) =>
  !isOnSide(order, side) && order.parentId === null && !hasOrderEnded(order.status);

/** Returns the reference of an order, or of its entry, because Alpaca's exits have none of their own. */
export function findReference(
  { parentId, orderRef }: BrokerOrder,
  { openOrders, completedOrders }: Pick<DailyTradesSnapshot, 'openOrders' | 'completedOrders'>,
): string | null {
  const entry = [...openOrders, ...completedOrders].find(({ orderId }) => orderId === parentId);
  return entry?.orderRef ?? orderRef;
}

/** An order that goes on working for fewer shares. */
export interface Reduction {
  order: BrokerOrder;
  /** Its new total quantity. */
  quantity: number;
}

/** How resting orders give way to an exit. */
export interface Room {
  /** To be cancelled. */
  replaced: readonly BrokerOrder[];
  reduced: readonly Reduction[];
}

export const noRoom: Room = { replaced: [], reduced: [] };

export const needsRoom = ({ replaced, reduced }: Room) => replaced.length + reduced.length > 0;

/** The codes of the reasons for which an exit isn't sent. */
export type ExitObstacle =
  'NO_POSITION_LEFT' | 'ALREADY_EXITING' | 'EXITS_IN_THE_WAY' | 'EXITS_NOT_CANCELLED';

/** What an exit sends, and how other orders give way to it; or why it can't be sent. */
export type ExitPlan = (Room & { quantity: number }) | { obstacle: ExitObstacle };

/**
 * Makes resting exits close `shares` fewer, the first ones first. Returns null if that would leave an
 * entry working whose shares nothing protects.
 */
export function makeRoom(
  shares: number,
  exits: readonly BrokerOrder[],
  openOrders: readonly BrokerOrder[],
): Room | null {
  const replaced: BrokerOrder[] = [];
  const reduced: Reduction[] = [];
  let missing = Math.max(0, shares);
  for (const id of new Set(exits.map(exitGroupOf))) {
    const group = exits.filter((order) => exitGroupOf(order) === id);
    const size = countExitShares(group);
    const left = Math.max(0, size - missing);
    missing -= size - left;
    const entries = openOrders.filter((order) => order.orderId === id && !group.includes(order));
    if (left === size) continue;
    if (left === 0) replaced.push(...entries, ...group);
    else if (entries.length > 0) return null;
    for (const order of left > 0 ? group : []) {
      if (order.remaining > left) reduced.push({ order, quantity: order.filled + left });
    }
  }
  return { replaced, reduced };
}
