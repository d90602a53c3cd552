import type { BrokerExecution } from '../../../shared/broker-records';
import { isAgainstPosition } from '../orders/position';
import type { SentOrder } from './sent-orders';

function averagePrice(fills: readonly BrokerExecution[]): number | null {
  const shares = fills.reduce((sum, { quantity }) => sum + quantity, 0);
  const value = fills.reduce((sum, { quantity, price }) => sum + quantity * price, 0);
  return value > 0 ? value / shares : null;
}

/**
 * Returns the realized P&L of a strategy's fill, for brokers that don't report it. `fills` are all
 * of the same order and its bracket exits. Returns null if the shares' cost isn't known.
 */
export function computeFillResult(
  fill: BrokerExecution,
  { payload, position }: SentOrder,
  fills: readonly BrokerExecution[],
): number | null {
  const side = fill.action === 'BUY' ? 'buy' : 'sell';
  const isOwnSide = side === payload?.side;
  const held = position?.quantity ?? 0;
  // An order against the position closes it; any other opens one, which its bracket exits close.
  const isClosing = !isOwnSide || payload.intent === 'exit' || isAgainstPosition(side, held);
  if (!isClosing) return 0;
  const cost = isOwnSide
    ? (position?.averageCost ?? null)
    : averagePrice(fills.filter(({ action }) => action !== fill.action));
  if (cost === null || !(fill.price > 0)) return null;
  const shares = isOwnSide ? Math.min(fill.quantity, Math.abs(held)) : fill.quantity;
  return (side === 'sell' ? fill.price - cost : cost - fill.price) * shares;
}
