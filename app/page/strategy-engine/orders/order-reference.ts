import type { BrokerOrder } from '../../../shared/broker-records';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import { isAgainstPosition, positionOf } from './position';

/** Returns the earlier orders of the strategy that may still open or enlarge a position. */
export function listPendingEntries(context: StrategyContext, strategyId: string): BrokerOrder[] {
  const position = positionOf(context);
  return (context.openOrders ?? []).filter(
    ({ role, orderRef, action }) =>
      role === 'parent' &&
      isOrderOf(strategyId, orderRef) &&
      !isAgainstPosition(action === 'BUY' ? 'buy' : 'sell', position),
  );
}

export const isEntryPending = (context: StrategyContext, strategyId: string): boolean =>
  listPendingEntries(context, strategyId).length > 0;
