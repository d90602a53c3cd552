import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { requestErrorText, type DailyTradesView } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';

/** How long a broker may still list an order after accepting its cancellation. */
const CANCEL_GRACE_MS = 15_000;

const logger = createLogger('WatchList');

function findActiveOrders({
  trades,
  cancelledOrderIds,
}: Pick<BrokerState, 'trades' | 'cancelledOrderIds'>): BrokerOrder[] {
  const completedIds = new Set(trades?.completedOrders.map(({ orderId }) => orderId));
  return (trades?.openOrders ?? []).filter(
    ({ orderId }) => !completedIds.has(orderId) && !cancelledOrderIds.has(orderId),
  );
}

/** Stores the day's orders and fills that were loaded or pushed. */
export function applyDailyTrades({ broker }: Desk, trades: DailyTradesView): void {
  broker.set(({ cancelledOrderIds }) => ({
    trades,
    activeOrders: findActiveOrders({ trades, cancelledOrderIds }),
    areTradesLoading: false,
    tradesError: null,
    connectionError: null,
  }));
}

/** Is shown at once, and keeps the last orders and fills. */
export function applyTradesFailure({ broker }: Desk, error: unknown): void {
  logger.error('Failed to fetch daily trades', error);
  const message = requestErrorText(error, codedText('TRADES_NOT_LOADED'));
  broker.set({ tradesError: message, connectionError: message, areTradesLoading: false });
}

function setCancelled({ broker }: Desk, change: (ids: Set<OrderId>) => void): void {
  broker.set(({ trades, cancelledOrderIds: before }) => {
    const cancelledOrderIds = new Set(before);
    change(cancelledOrderIds);
    return { cancelledOrderIds, activeOrders: findActiveOrders({ trades, cancelledOrderIds }) };
  });
}

/** Hides a cancelled order at once; after the grace period the broker's list decides. */
export function markOrderCancelled(desk: Desk, orderId: OrderId): void {
  setCancelled(desk, (ids) => ids.add(orderId));
  setTimeout(() => setCancelled(desk, (ids) => ids.delete(orderId)), CANCEL_GRACE_MS);
}
