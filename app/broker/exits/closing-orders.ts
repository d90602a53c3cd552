import type { BrokerOrder } from '../../shared/broker-records';
import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import { findEntry, isOnSide, type Reduction } from '../../shared/exit-cover';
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

/** What an exit sends, and how other orders give way to it. */
export interface ExitPlan extends Room {
  quantity: number;
}

/** Why an exit isn't sent. Orders that are in its way now may be gone later. */
export const exitObstacle = (
  code: 'NO_POSITION_LEFT' | 'ALREADY_EXITING' | 'EXITS_IN_THE_WAY' | 'EXITS_NOT_CANCELLED',
) =>
  new AppError(codedText(code), {
    outcome: code === 'EXITS_NOT_CANCELLED' ? 'notSent' : 'refused',
  });

/**
 * Returns how exits give way by becoming smaller. Throws if that would leave an entry working whose
 * shares nothing protects.
 */
export function makeRoom(changes: readonly Reduction[], openOrders: readonly BrokerOrder[]): Room {
  const reduced = changes.filter(({ quantity }) => quantity > 0);
  if (reduced.some(({ order }) => findEntry(order, openOrders)))
    throw exitObstacle('EXITS_NOT_CANCELLED');
  const cancelled = changes.filter(({ quantity }) => quantity === 0).map(({ order }) => order);
  const entries = cancelled.flatMap((order) => findEntry(order, openOrders) ?? []);
  return { replaced: [...new Set(entries), ...cancelled], reduced };
}
