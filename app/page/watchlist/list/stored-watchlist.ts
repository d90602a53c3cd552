/** The watchlist as the browser keeps it between two visits. */
import { normalizeSymbol } from '../../../shared/symbols';
import { isRecord, toFiniteNumberOrNull } from '../../../shared/value-readers';
import { createLogger } from '../../foundation/logger';
import { queueWatchlistSummarySync } from '../../foundation/support';
import type { ListState } from '../desk/states';
import type { RegularSessionSummary, WatchlistItem } from '../types';

/** Other screens write it too: a list of symbols, or of records with at least a `symbol`. */
export const watchlistKey = 'trading_watchlist';
const selectedKey = 'trading_watchlist_active_symbol';
const railKey = 'trading_watchlist_right_rail_collapsed';

/** Summaries of other versions are computed in other ways. */
const summaryVersion = 4;
const defaultSymbols = ['QQQ', 'SPY', 'NVDA'];
const defaultSelection = 'SPY';

const logger = createLogger('WatchList');

const noSummary: RegularSessionSummary = {
  regularSessionPrice: null,
  regularSessionPreviousClose: null,
  regularSessionChange: null,
  regularSessionChangePercent: null,
  regularSessionDate: null,
};

/** A row that no price has reached yet. */
export function createWatchlistItem(
  symbol: string,
  known: Partial<WatchlistItem> = {},
): WatchlistItem {
  return {
    symbol,
    lastPrice: null,
    lastPriceDelta: null,
    previousClose: null,
    previousCloseDate: null,
    change: null,
    changePercent: null,
    ...noSummary,
    afterHoursChange: null,
    afterHoursChangePercent: null,
    marketHours: null,
    volume: null,
    lastUpdate: null,
    realtimeSource: 'snapshot',
    status: 'idle',
    marketDataProvider: null,
    marketDataMode: null,
    marketDataDelay: null,
    ...known,
  };
}

/** A number, or a text that reads as one. */
function readFigure(value: unknown): number | null {
  return typeof value === 'boolean' || (typeof value === 'string' && !value.trim())
    ? null
    : toFiniteNumberOrNull(value);
}

const readDate = (value: unknown) => (typeof value === 'string' ? value : null);

/** Whole or not at all. */
function readSummary(entry: Record<string, unknown>): RegularSessionSummary {
  const price = readFigure(entry.regularSessionPrice);
  const previousClose = readFigure(entry.regularSessionPreviousClose);
  const change = readFigure(entry.regularSessionChange);
  const changePercent = readFigure(entry.regularSessionChangePercent);
  const date = readDate(entry.regularSessionDate);
  const isWhole = [price, previousClose, change, changePercent, date].every(
    (value) => value !== null,
  );
  if (entry.regularSessionSummaryVersion !== summaryVersion || !isWhole) return noSummary;
  return {
    regularSessionPrice: price,
    regularSessionPreviousClose: previousClose,
    regularSessionChange: change,
    regularSessionChangePercent: changePercent,
    regularSessionDate: date,
  };
}

/** Each symbol once, as it first occurs. Whatever names no symbol is left out. */
export function readStoredItems(stored: readonly unknown[]): WatchlistItem[] {
  const items = new Map<string, WatchlistItem>();
  for (const value of stored) {
    const entry = isRecord(value) ? value : { symbol: value };
    const symbol = typeof entry.symbol === 'string' ? normalizeSymbol(entry.symbol) : '';
    if (!symbol || items.has(symbol)) continue;
    const known = {
      previousClose: readFigure(entry.previousClose),
      previousCloseDate: readDate(entry.previousCloseDate),
      ...readSummary(entry),
    };
    items.set(symbol, createWatchlistItem(symbol, known));
  }
  return [...items.values()];
}

export function toListState(items: readonly WatchlistItem[], selected: string | null): ListState {
  return {
    symbols: items.map(({ symbol }) => symbol),
    items: new Map(items.map((item) => [item.symbol, item])),
    selectedSymbol: selected,
  };
}

/** The user's list, three well-known symbols on the first visit, or nothing when it is unreadable. */
export function loadWatchlist(): ListState {
  try {
    const text = localStorage.getItem(watchlistKey);
    if (!text) {
      return toListState(
        defaultSymbols.map((symbol) => createWatchlistItem(symbol)),
        defaultSelection,
      );
    }
    const stored: unknown = JSON.parse(text);
    const items = readStoredItems(Array.isArray(stored) ? stored : []);
    const isListed = (wanted: string) => items.some(({ symbol }) => symbol === wanted);
    const last = normalizeSymbol(localStorage.getItem(selectedKey));
    const selected = [last, defaultSelection].find(isListed) ?? items[0]?.symbol ?? null;
    return toListState(items, selected);
  } catch (error) {
    logger.error('Error loading watchlist:', error);
    return toListState([], null);
  }
}

function store(key: string, text: string): void {
  try {
    if (localStorage.getItem(key) !== text) localStorage.setItem(key, text);
  } catch (error) {
    logger.error('Error saving watchlist:', error);
  }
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
  store(watchlistKey, JSON.stringify(entries));
  queueWatchlistSummarySync(entries);
}

/** Other screens go on with it. */
export const saveSelectedSymbol = (symbol: string): void => store(selectedKey, symbol);

export function isRailStoredCollapsed(): boolean {
  try {
    return localStorage.getItem(railKey) === '1';
  } catch {
    return false;
  }
}

export const saveRailCollapsed = (isCollapsed: boolean): void =>
  store(railKey, isCollapsed ? '1' : '0');
