import { codedText } from '../../../shared/coded-texts';
import { isRecent } from '../../../shared/recency';
import { canonicalSymbol } from '../../../shared/symbols';
import { requestErrorText, type AccountView } from '../../foundation/api';
import { refreshWorkspaceStatus } from '../../foundation/layout';
import { createLogger } from '../../foundation/logger';
import { computeLiveGain } from '../../trading';
import type { Desk } from '../desk/desk';
import { initialBroker, type BrokerState } from '../desk/states';
import { getPositionPrices } from './position-prices';

/** Failures are hidden this long, so that short outages such as a nightly restart go unnoticed. */
const GRACE_MS = 120_000;

const logger = createLogger('WatchList');

type Prices = BrokerState['marketPrices'];

/** Keeps the prices of these symbols. Returns the same object when nothing is removed. */
function keepPrices(prices: Prices, symbols: readonly string[]): Prices {
  const kept = new Set(symbols.map(canonicalSymbol));
  const entries = Object.entries(prices).filter(([symbol]) => kept.has(symbol));
  return entries.length === Object.keys(prices).length ? prices : Object.fromEntries(entries);
}

/** Stores an account that was loaded or pushed, and drops the prices of closed positions. */
export function applyAccount(desk: Desk, reported: AccountView): void {
  const { broker } = desk;
  const { marketPricesBySymbol } = getPositionPrices(desk, reported);
  const gainAtArrival = computeLiveGain(reported, marketPricesBySymbol);
  const account = { askedAt: Date.now(), ...reported, gainAtArrival };
  const before = broker.get().account;
  if (before?.broker !== account.broker || before?.tradingMode !== account.tradingMode) {
    // The header may still show the one before, or what the settings suggest.
    refreshWorkspaceStatus();
  }
  const held = account.positions.map(({ symbol }) => symbol);
  // The chart may show a symbol that is neither held nor on the list, as from a strategy's signal.
  const { selectedSymbol } = desk.list.get();
  broker.set(({ marketPrices, previousCloses }) => ({
    account,
    isAccountLoading: false,
    accountError: null,
    accountFailures: initialBroker.accountFailures,
    connectionError: null,
    marketPrices: keepPrices(marketPrices, held),
    previousCloses: keepPrices(previousCloses, [...held, selectedSymbol ?? '']),
  }));
}

/** Keeps the last account. The failure is shown only if it persists, or can't pass by itself. */
export function applyAccountFailure({ broker }: Desk, error: unknown): void {
  const { account, accountFailures: before } = broker.get();
  const count = before.count + 1;
  const since = before.count === 0 ? Date.now() : before.since;
  broker.set({ accountFailures: { count, since } });
  const message = requestErrorText(error, codedText('POSITIONS_NOT_LOADED'));
  const persists = count > 1 && !isRecent(since, GRACE_MS, Date.now());
  if (persists || message.code === 'BROKER_NOT_SET_UP') {
    logger.error('Failed to fetch portfolio snapshot:', error);
    broker.set({ accountError: message, connectionError: message, isAccountLoading: false });
    return;
  }
  logger.warn(
    `Portfolio snapshot fetch failed (${count} consecutive); keeping the last one.`,
    error,
  );
  // Without an earlier account the panels keep showing that they load.
  if (account) broker.set({ isAccountLoading: false });
}
