import type { BrokerExecution, DailyTradesSnapshot } from '../../shared/broker-records';
import { isOnSide, wholeShares } from '../../shared/exit-cover';
import { isOrderOf } from '../../shared/strategy-order-rules';
import { isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';
import type { PositionExit } from './plan-exit';

/** Pages read the account every 10 seconds, so a strategy may have seen it without its last fills. */
const MAX_POSITION_AGE_MS = 15_000;

/**
 * Returns how many shares a client strategy's exit is still meant for. Since the strategy saw the
 * position, its stop-loss or take-profit may have sold some of them. Its entry may have bought more,
 * which an exit of the whole position closes, too.
 */
export function countWanted(
  { quantity, payload: { side, symbol }, execution }: PositionExit,
  closable: number,
  { executions, completedOrders }: Pick<DailyTradesSnapshot, 'executions' | 'completedOrders'>,
): number | null {
  if (quantity === null || !execution?.position) return quantity;
  const { strategyId, createdAt, asksOnce } = execution;
  const seen = wholeShares(Math.abs(execution.position.quantity));
  const since = (toMilliseconds(createdAt) ?? Infinity) - MAX_POSITION_AGE_MS;
  /** "Sell 50 at +3%, 30 more at +5%": the first exit doesn't sell the shares of the second. */
  const isOtherPart = ({ orderId, orderRef }: BrokerExecution) =>
    asksOnce === true &&
    completedOrders.some(
      (order) =>
        order.orderId === orderId &&
        order.orderRef === orderRef &&
        order.role === 'parent' &&
        order.action === (side === 'sell' ? 'SELL' : 'BUY'),
    );
  const own = executions.filter(
    (fill) =>
      !isOtherPart(fill) &&
      isSameSymbol(fill.symbol, symbol) &&
      isOrderOf(strategyId, fill.orderRef) &&
      (toMilliseconds(fill.execTime) ?? 0) >= since,
  );
  const sum = (closes: boolean) =>
    own
      .filter((fill) => isOnSide(fill, side) === closes)
      .reduce((total, fill) => total + fill.quantity, 0);
  const change = closable - seen;
  const bought = quantity >= seen ? sum(false) : 0;
  return Math.max(0, Math.floor(quantity + Math.max(-sum(true), Math.min(bought, change))));
}
