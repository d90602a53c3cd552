import type { StrategyContext } from '../../../shared/strategy-context';
import { isAgainstPosition, positionOf } from './position';

/** Returns the reference that identifies a strategy's order among the broker's orders and fills. */
export function makeOrderRef(executionKey: string): string {
  return `strategy:${executionKey}`;
}

function isOrderOf(strategyId: string, orderRef: string | null): boolean {
  return orderRef?.startsWith(makeOrderRef(`${strategyId}:`)) ?? false;
}

/** Whether an earlier order of the strategy may still open or enlarge a position. */
export function isEntryPending(context: StrategyContext, strategyId: string): boolean {
  const position = positionOf(context);
  return (context.openOrders ?? []).some(
    ({ role, orderRef, action }) =>
      role === 'parent' &&
      isOrderOf(strategyId, orderRef) &&
      !isAgainstPosition(action === 'BUY' ? 'buy' : 'sell', position),
  );
}
