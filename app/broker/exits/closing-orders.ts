import type { BrokerOrder } from '../../shared/broker-records';
import { findEntry, isOnSide, shrinkExits, type Reduction } from '../../shared/exit-cover';
import type { OrderSide } from '../../shared/manual-orders';
import { hasEndedEarly } from '../../shared/submitted-orders';

/** Whether the broker still has to carry out a cancel or a change. Until then, the order may fill. */
export const isChanging = ({ status }: BrokerOrder) => /^pending_?(cancel|replace)$/i.test(status);

/** Whether the order opens a position, or enlarges it, that orders on this side close. */
export const isEntryAgainst = (order: BrokerOrder, side: OrderSide) =>
  !isOnSide(order, side) && order.parentId === null && !hasEndedEarly(order.status);

/** How resting orders give way to an exit. */
export interface Room {
  /** To be cancelled. */
  replaced: readonly BrokerOrder[];
  reduced: readonly Reduction[];
}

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
  const changes = shrinkExits(shares, exits);
  const reduced = changes.filter(({ quantity }) => quantity > 0);
  if (reduced.some(({ order }) => findEntry(order, openOrders))) return null;
  const cancelled = changes.filter(({ quantity }) => quantity === 0).map(({ order }) => order);
  const entries = cancelled.flatMap((order) => findEntry(order, openOrders) ?? []);
  return { replaced: [...new Set(entries), ...cancelled], reduced };
}
