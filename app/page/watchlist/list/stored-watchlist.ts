/** The watchlist in the browser's storage. */
import { normalizeSymbol } from '../../../shared/symbols';
import { isRecord, toFiniteNumberOrNull } from '../../../shared/value-readers';
import { localCloud } from '../../foundation/firebase';
import { createLogger } from '../../foundation/logger';
import { readStoredText, writeStoredText } from '../../foundation/store';
import { queueWatchlistSummarySync } from '../../foundation/support';
import type { ListState } from '../desk/states';
import type { WatchlistItem } from '../types';
import { createWatchlistItem, keepCloses, readStoredItems, SUMMARY_VERSION } from './items';
import { mergeLists, type WatchedList } from './merge-lists';

/** Other screens write it too, as a list of symbols or of records with at least a `symbol`. */
export const watchlistKey = 'trading_watchlist';
const selectedKey = 'trading_watchlist_active_symbol';
const railKey = 'trading_watchlist_right_rail_collapsed';

/** Dispatched by screens that have added a symbol to the stored list. */
export const updatedEvent = 'trading-watchlist-updated';

const defaultSymbols = localCloud?.firstWatchlist ?? ['QQQ', 'SPY', 'NVDA'];
const defaultSelection = 'SPY';

const logger = createLogger('WatchList');

/** A removed symbol keeps an entry with the time, or another window would restore it. */
interface StoredChange {
  symbol?: unknown;
  removed?: unknown;
  changedAt?: unknown;
}

function readChanges(stored: readonly unknown[]): Map<string, number> {
  const changes = stored.filter(isRecord).map(({ symbol, removed, changedAt }: StoredChange) => {
    return [normalizeSymbol(symbol ?? removed), toFiniteNumberOrNull(changedAt) ?? 0] as const;
  });
  return new Map(changes.filter(([symbol, changedAt]) => symbol && changedAt > 0));
}

function toWatchedList(items: readonly WatchlistItem[], stored: readonly unknown[]): WatchedList {
  return {
    symbols: items.map(({ symbol }) => symbol),
    items: new Map(items.map((item) => [item.symbol, item])),
    changedAt: readChanges(stored),
  };
}

/** Null if none is stored. Throws if it is unreadable. */
export function readStoredWatchlist(): WatchedList | null {
  const text = readStoredText(watchlistKey);
  if (!text) return null;
  const parsed: unknown = JSON.parse(text);
  const stored = Array.isArray(parsed) ? parsed : [];
  return toWatchedList(readStoredItems(stored), stored);
}

/**
 * Returns the stored list, the default symbols on the first visit, or an empty list if it is
 * unreadable.
 */
export function loadWatchlist(): ListState {
  let list = toWatchedList([], []);
  try {
    const firstItems = defaultSymbols.map((symbol) => createWatchlistItem(symbol));
    list = readStoredWatchlist() ?? toWatchedList(firstItems, []);
  } catch (error) {
    logger.error('Error loading watchlist:', error);
  }
  const selectedSymbol =
    [readSelectedSymbol(), defaultSelection].find((wanted) => list.items.has(wanted)) ??
    list.symbols[0] ??
    null;
  return { ...list, selectedSymbol };
}

/**
 * Serializes the symbols, their last closes, and the times of the user's changes, but no live
 * prices.
 */
export function toStoredText({ items, changedAt }: WatchedList): string {
  const listed = [...items.values()].map((item) => ({
    symbol: item.symbol,
    changedAt: changedAt.get(item.symbol),
    regularSessionSummaryVersion: SUMMARY_VERSION,
    ...keepCloses(item),
  }));
  const removed = [...changedAt]
    .filter(([symbol]) => !items.has(symbol))
    .map(([symbol, at]) => ({ removed: symbol, changedAt: at }));
  return JSON.stringify([...listed, ...removed]);
}

/**
 * Merges the list into the stored one, which another window may just have changed. Returns whether
 * it is saved.
 */
export function saveWatchlist(list: WatchedList): boolean {
  let stored: WatchedList | null = null;
  try {
    stored = readStoredWatchlist();
  } catch {
    // An unreadable list was reported when it was loaded, and has nothing to merge.
  }
  const merged = stored ? mergeLists(list, stored) : list;
  queueWatchlistSummarySync(merged.symbols);
  return writeStoredText(watchlistKey, toStoredText(merged));
}

/** The symbol last selected on the watchlist; empty if there is none. */
export const readSelectedSymbol = (): string => normalizeSymbol(readStoredText(selectedKey));

/** Other screens start with this symbol. */
export const saveSelectedSymbol = (symbol: string): boolean => writeStoredText(selectedKey, symbol);

/** From this window width in pixels, the rail is open by default. */
const ROOMY_WIDTH = 1280;

/** The user's choice; by default, whether the window is too narrow. */
export function isRailStoredCollapsed(): boolean {
  const stored = readStoredText(railKey);
  return stored === null ? window.innerWidth < ROOMY_WIDTH : stored === '1';
}

export const saveRailCollapsed = (isCollapsed: boolean): boolean =>
  writeStoredText(railKey, isCollapsed ? '1' : '0');
