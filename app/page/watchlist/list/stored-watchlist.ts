/** The watchlist as the browser keeps it between two visits. */
import { normalizeSymbol } from '../../../shared/symbols';
import { localCloud } from '../../foundation/firebase';
import { createLogger } from '../../foundation/logger';
import { readStoredText, writeStoredText } from '../../foundation/store';
import { queueWatchlistSummarySync } from '../../foundation/support';
import type { ListState } from '../desk/states';
import type { WatchlistItem } from '../types';
import { createWatchlistItem, readStoredItems, summaryVersion } from './items';

/** Other screens write it too: a list of symbols, or of records with at least a `symbol`. */
export const watchlistKey = 'trading_watchlist';
const selectedKey = 'trading_watchlist_active_symbol';
const railKey = 'trading_watchlist_right_rail_collapsed';

/** Sent by screens that have put a symbol into the stored list. */
export const updatedEvent = 'trading-watchlist-updated';

const defaultSymbols = localCloud?.firstWatchlist ?? ['QQQ', 'SPY', 'NVDA'];
const defaultSelection = 'SPY';

const logger = createLogger('WatchList');

export function toListState(items: readonly WatchlistItem[], selected: string | null): ListState {
  return {
    symbols: items.map(({ symbol }) => symbol),
    items: new Map(items.map((item) => [item.symbol, item])),
    selectedSymbol: selected,
  };
}

/** Skips unchanged text: the list is saved on every price update. */
function write(key: string, text: string): void {
  if (readStoredText(key) !== text) writeStoredText(key, text);
}

function readItems(): WatchlistItem[] {
  const text = readStoredText(watchlistKey);
  if (!text) return defaultSymbols.map((symbol) => createWatchlistItem(symbol));
  try {
    const stored: unknown = JSON.parse(text);
    return readStoredItems(Array.isArray(stored) ? stored : []);
  } catch (error) {
    logger.error('Error loading watchlist:', error);
    return [];
  }
}

/** The user's list, three well-known symbols on the first visit, or nothing when it is unreadable. */
export function loadWatchlist(): ListState {
  const items = readItems();
  const isListed = (wanted: string) => items.some(({ symbol }) => symbol === wanted);
  const last = readSelectedSymbol();
  const selected = [last, defaultSelection].find(isListed) ?? items[0]?.symbol ?? null;
  return toListState(items, selected);
}

/** Keeps the symbols and their last closes. Live figures are never stored. */
export function saveWatchlist({ items }: Pick<ListState, 'items'>): void {
  const entries = [...items.values()].map((item) => ({
    symbol: item.symbol,
    previousClose: item.previousClose,
    previousCloseDate: item.previousCloseDate,
    regularSessionSummaryVersion: summaryVersion,
    regularSessionPrice: item.regularSessionPrice,
    regularSessionPreviousClose: item.regularSessionPreviousClose,
    regularSessionChange: item.regularSessionChange,
    regularSessionChangePercent: item.regularSessionChangePercent,
    regularSessionDate: item.regularSessionDate,
  }));
  write(watchlistKey, JSON.stringify(entries));
  queueWatchlistSummarySync(entries);
}

/** The symbol that was last selected on the watchlist; empty when there is none. */
export const readSelectedSymbol = (): string => normalizeSymbol(readStoredText(selectedKey));

/** Other screens go on with it. */
export const saveSelectedSymbol = (symbol: string): void => write(selectedKey, symbol);

/** Pixels from which on the chart has room enough beside the open rail. */
const ROOMY_WIDTH = 1280;

/** As the user left it; before that, as the window has room. */
export function isRailStoredCollapsed(): boolean {
  const stored = readStoredText(railKey);
  return stored === null ? window.innerWidth < ROOMY_WIDTH : stored === '1';
}

export const saveRailCollapsed = (isCollapsed: boolean): void =>
  write(railKey, isCollapsed ? '1' : '0');
