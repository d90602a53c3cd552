import { fetchDailyTrades, fetchPositions } from '../../foundation/api';
import type { Desk } from '../desk/desk';
import { applyAccount, applyAccountFailure } from './account';
import { applyDailyTrades, applyTradesFailure } from './daily-trades';

/** Desks with a request in flight. */
const loading = new WeakSet<Desk>();
/** Those whose account has changed since it was sent. */
const outdated = new WeakSet<Desk>();

interface LoadOptions {
  /** Sets no loading state. */
  silent?: boolean;
  /** Bypasses the cached reply. */
  forceRefresh?: boolean;
}

/**
 * Loads the account with the day's orders and fills. Both parts are of one reading, and shown together.
 * What can't be loaded keeps its last state.
 */
export async function loadBroker(
  desk: Desk,
  { silent = false, forceRefresh = false }: LoadOptions = {},
): Promise<void> {
  const { broker } = desk;
  if (loading.has(desk)) {
    if (forceRefresh) outdated.add(desk);
    return;
  }
  loading.add(desk);
  const before = broker.get();
  broker.set({
    areTradesLoading: before.trades === null,
    ...(!silent && { isAccountLoading: true, accountError: null }),
  });
  const [account, trades] = await Promise.allSettled([
    fetchPositions({ forceRefresh }),
    fetchDailyTrades({ forceRefresh }),
  ]);
  loading.delete(desk);
  const after = broker.get();
  // A reading that was pushed meanwhile is newer.
  if (after.account === before.account && after.trades === before.trades) {
    // Failures come last, since a success clears the banner.
    if (account.status === 'fulfilled') applyAccount(desk, account.value);
    if (trades.status === 'fulfilled') applyDailyTrades(desk, trades.value);
    if (account.status === 'rejected') applyAccountFailure(desk, account.reason);
    if (trades.status === 'rejected') applyTradesFailure(desk, trades.reason);
  }
  if (outdated.delete(desk)) void loadBroker(desk, { silent: true, forceRefresh: true });
}
