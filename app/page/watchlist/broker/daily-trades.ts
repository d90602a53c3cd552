import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { hasEndedEarly } from '../../../shared/submitted-orders';
import { fetchDailyTrades, requestErrorText, type DailyTradesView } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';

/** How long a broker may still list an order after accepting its cancellation. */
const CANCEL_GRACE_MS = 15_000;

const logger = createLogger('WatchList');

/** Desks with a request in flight. */
const loading = new WeakSet<Desk>();
/** Those whose orders have changed since it was sent. */
const outdated = new WeakSet<Desk>();

/** A partly filled order, or one whose cancellation is pending, can still fill. */
function isOver({ status, remaining }: BrokerOrder): boolean {
  return remaining <= 0 || /^filled$/i.test(status.trim()) || hasEndedEarly(status.trim());
}

function findActiveOrders({
  trades,
  cancelledOrderIds,
}: Pick<BrokerState, 'trades' | 'cancelledOrderIds'>): BrokerOrder[] {
  const completedIds = new Set(trades?.completedOrders.map(({ orderId }) => orderId));
  return (trades?.openOrders ?? []).filter(
    (order) =>
      !isOver(order) && !completedIds.has(order.orderId) && !cancelledOrderIds.has(order.orderId),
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

/** Loads the day's orders and fills. A failure is shown at once and keeps the last ones. */
export async function loadDailyTrades(desk: Desk, { forceRefresh = false } = {}): Promise<void> {
  const { broker } = desk;
  if (loading.has(desk)) {
    if (forceRefresh) outdated.add(desk);
    return;
  }
  loading.add(desk);
  const before = broker.get().trades;
  broker.set({ areTradesLoading: before === null });
  try {
    const trades = await fetchDailyTrades({ forceRefresh });
    // Trades that were pushed meanwhile are newer.
    if (broker.get().trades === before) applyDailyTrades(desk, trades);
  } catch (error) {
    logger.error('Failed to fetch daily trades', error);
    const message = requestErrorText(error, codedText('TRADES_NOT_LOADED'));
    broker.set({ tradesError: message, connectionError: message, areTradesLoading: false });
  } finally {
    loading.delete(desk);
    if (outdated.delete(desk)) void loadDailyTrades(desk, { forceRefresh: true });
  }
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
  setTimeout(() => {
    setCancelled(desk, (ids) => ids.delete(orderId));
    void loadDailyTrades(desk, { forceRefresh: true });
  }, CANCEL_GRACE_MS);
}
