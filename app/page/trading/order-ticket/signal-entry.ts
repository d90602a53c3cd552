import { hasEndedEarly } from '../../../shared/submitted-orders';
import { fetchDailyTrades } from '../../foundation/api';

/**
 * Whether the order of an entry signal works or has filled. Another window may have sent it, or this
 * one, and the reply was lost.
 */
export async function hasSentEntry(reference: string): Promise<boolean> {
  const { openOrders, completedOrders, executions } = await fetchDailyTrades({
    forceRefresh: true,
  });
  const isStanding = [...openOrders, ...completedOrders].some(
    ({ role, orderRef, status }) =>
      role === 'parent' && orderRef === reference && !hasEndedEarly(status),
  );
  // Alpaca doesn't list a cancelled order, even one that was partially filled.
  return isStanding || executions.some(({ orderRef }) => orderRef === reference);
}
