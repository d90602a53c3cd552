import { canonicalSymbol } from '../../../shared/symbols';
import { fetchPositions, requestErrorMessage, type AccountView } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import type { Desk } from '../desk/desk';
import { newBroker, type BrokerState } from '../desk/states';

/** A broker that is away for a moment, for its nightly restart say, is no news. */
const GRACE_MS = 120_000;

const logger = createLogger('WatchList');

/** Where a read is under way: a second one is not begun. */
const reading = new WeakSet<Desk>();

type Prices = BrokerState['marketPrices'];

/** The same object when nothing goes. */
function keepHeld(prices: Prices, held: ReadonlySet<string>): Prices {
  const entries = Object.entries(prices).filter(([symbol]) => held.has(symbol));
  return entries.length === Object.keys(prices).length ? prices : Object.fromEntries(entries);
}

const symbolsOf = (account: AccountView | null) =>
  new Set(account?.positions.map(({ symbol }) => canonicalSymbol(symbol)));

/** Takes over an account that was read or pushed. */
export function applyAccount({ broker }: Desk, account: AccountView): void {
  broker.set((state) => {
    const held = symbolsOf(account);
    const isSold = [...symbolsOf(state.account)].some((symbol) => !held.has(symbol));
    return {
      account,
      isAccountLoading: false,
      accountError: null,
      accountFailures: newBroker.accountFailures,
      connectionError: null,
      ...(isSold && {
        marketPrices: keepHeld(state.marketPrices, held),
        previousCloses: keepHeld(state.previousCloses, held),
      }),
    };
  });
}

function applyFailure({ broker }: Desk, error: unknown): void {
  const { account, accountFailures: before } = broker.get();
  const count = before.count + 1;
  const since = before.count === 0 ? Date.now() : before.since;
  broker.set({ accountFailures: { count, since } });
  if (count > 1 && Date.now() - since >= GRACE_MS) {
    logger.error('Failed to fetch portfolio snapshot:', error);
    const message = requestErrorMessage(error, 'Failed to load positions');
    broker.set({ accountError: message, connectionError: message, isAccountLoading: false });
    return;
  }
  logger.warn(
    `Portfolio snapshot fetch failed (${count} consecutive); keeping the last one.`,
    error,
  );
  // Without a last one the panels go on waiting.
  if (account) broker.set({ isAccountLoading: false });
}

interface LoadOptions {
  /** Shows nobody that it reads. */
  silent?: boolean;
  /** Asks the server also when it has just answered. */
  forceRefresh?: boolean;
}

/** Reads the account with its positions. A failure keeps what is known, and is told after a while. */
export async function loadAccount(
  desk: Desk,
  { silent = false, forceRefresh = false }: LoadOptions = {},
): Promise<void> {
  const { broker } = desk;
  if (reading.has(desk)) return;
  reading.add(desk);
  if (!silent) broker.set({ isAccountLoading: true, accountError: null });
  const before = broker.get().account;
  try {
    const account = await fetchPositions({ forceRefresh });
    // What was pushed meanwhile is newer.
    if (broker.get().account === before) applyAccount(desk, account);
  } catch (error) {
    applyFailure(desk, error);
  } finally {
    reading.delete(desk);
  }
}
