import type { StrategyContext } from '../../../shared/strategy-context';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import { isAgainstPosition, positionOf } from './position';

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
