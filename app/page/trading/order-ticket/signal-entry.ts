import { hasOrderEnded } from '../../../shared/submitted-orders';
import { fetchDailyTrades } from '../../foundation/api';

/**
 * Whether the order of an entry signal works or has filled. Another window may have sent it, or this
 * one, and the reply was lost.
 */
export async function hasSentEntry(reference: string): Promise<boolean> {
  const { openOrders, completedOrders } = await fetchDailyTrades({ forceRefresh: true });
  return [...openOrders, ...completedOrders].some(
    ({ role, orderRef, status, filled }) =>
      role === 'parent' && orderRef === reference && (filled > 0 || !hasOrderEnded(status)),
  );
}
