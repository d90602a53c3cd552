import type { BrokerExecution, BrokerPosition } from '../../../shared/broker-records';
import { isSameSymbol } from '../../../shared/symbols';

/** Shares may be held in parts. */
const TRACE = 1e-6;

/**
 * Most brokers don't tell since when a position is open. One that the day's trades make up alone was
 * opened by the first of them: what its price did before brought the user nothing.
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
  if (own.length === 0 || Math.abs(position.position - traded) > TRACE) return null;
  return own.map(({ execTime }) => execTime).sort()[0] ?? null;
}
