import type { BrokerOrder, MissingExit } from '../../shared/broker-records';
import {
  countShares,
  coverOf,
  findEntry,
  isStopOrder,
  sideOf,
  wholeShares,
} from '../../shared/exit-cover';
import { isRecent } from '../../shared/recency';
import { isCryptoPair } from '../../shared/symbols';
import { sessionPhase } from '../../shared/trading-calendar';
import { kindOf } from './follow-account';
import type { LostExit, ProtectedAccount, Reading } from './records';

/** A take-profit that gave way is no news: the reply to the order that took its place has named it. */
const isNews = ({ role, cause }: LostExit) => role === 'stop-loss' || cause !== 'exit';

/** By then, an act of ours is over, and what it has taken away was put back, unless that had to wait. */
const REPORT_DISPLACED_AFTER_MS = 60_000;

/** Returns the stop-losses that are open, but can't fill now. At any broker, they await the whole entry. */
function listIdle(reading: Reading, now: number): LostExit[] {
  return reading.positions.flatMap(({ symbol }) => {
    const { held, exits } = coverOf(reading, symbol);
    const awaitsEntry = (order: BrokerOrder) => findEntry(order, reading.openOrders) !== undefined;
    // Until the open, a price in thin trade may come back.
    const isEarly = !isCryptoPair(symbol) && sessionPhase(now) === 'premarket';
    const isIdle = (order: BrokerOrder) => awaitsEntry(order) || (!isEarly && order.isJumpedOver);
    const stops = exits.filter(isStopOrder);
    // They may be for more shares than are left, or for some that others protect.
    let left = wholeShares(held - countShares(stops.filter((order) => !isIdle(order))));
    return stops.filter(isIdle).flatMap((order): LostExit[] => {
      const cause = awaitsEntry(order) ? 'entry' : 'gap';
      const quantity = Math.min(order.remaining, left);
      left -= quantity;
      return quantity > 0 ? [{ order, role: 'stop-loss', quantity, cause, reason: null }] : [];
    });
  });
}

/**
 * Returns the shares that lack an exit: one record for each position, kind of exit and cause. Those that a
 * market order is selling, perhaps at the next open, need none.
 */
export function listMissing(
  { lost }: ProtectedAccount,
  reading: Reading,
  now: number,
): MissingExit[] {
  const missing = new Map<string, MissingExit>();
  /** By kind of exit. */
  const leaving = new Map<string, number>();
  for (const exit of [...lost.filter(isNews), ...listIdle(reading, now)]) {
    const { order, role, reason, displacedAt } = exit;
    const cause = displacedAt ? 'displaced' : exit.cause;
    const { symbol, instrument, action } = order;
    const kind = kindOf(exit);
    const sold = leaving.get(kind) ?? coverOf(reading, symbol, sideOf(order)).leaving;
    leaving.set(kind, Math.max(0, sold - exit.quantity));
    const quantity = exit.quantity - sold;
    const isBeingPutBack = displacedAt && isRecent(displacedAt, REPORT_DISPLACED_AFTER_MS, now);
    if (quantity <= 0 || isBeingPutBack) continue;
    const key = `${kind} ${cause}`;
    const other = missing.get(key);
    const isGone = cause !== 'gap' && cause !== 'entry' && order.orderType?.startsWith('STP');
    const stopPrice = isGone && order.auxPrice;
    missing.set(key, {
      ...{ symbol, instrument, action, role, cause, reason },
      id: other ? `${other.id} ${order.orderId}` : String(order.orderId),
      quantity: quantity + (other?.quantity ?? 0),
      earlierStops: [
        ...(other?.earlierStops ?? []),
        ...(stopPrice ? [{ quantity, stopPrice }] : []),
      ],
    });
  }
  return [...missing.values()];
}
