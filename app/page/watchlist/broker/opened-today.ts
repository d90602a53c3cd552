import type { BrokerExecution, BrokerPosition } from '../../../shared/broker-records';
import { isSameSymbol } from '../../../shared/symbols';

/** Rounding tolerance for fractional shares. */
const TOLERANCE = 1e-6;

/**
 * Returns when a position was opened, or null if unknown. Most brokers don't report it, but if
 * today's fills add up to the whole position, the first of them opened it, and earlier price moves
 * aren't part of its P&L.
 */
export function findOpenTime(
  position: BrokerPosition,
  executions: readonly BrokerExecution[],
): string | null {
  if (position.openTime) return position.openTime;
  const own = executions.filter(({ symbol }) => isSameSymbol(symbol, position.symbol));
  const traded = own.reduce(
    (sum, { action, quantity }) => sum + (action === 'BUY' ? quantity : -quantity),
    0,
  );
  if (own.length === 0 || Math.abs(position.position - traded) > TOLERANCE) return null;
  return own.map(({ execTime }) => execTime).sort()[0] ?? null;
}
