/*
 * Builds watchlist rows and converts them to and from their stored form. `keepCloses` reduces a
 * row to the closes worth keeping, and `readStoredItems` turns stored entries back into full rows,
 * checking each value since stored data can have any shape. What can't be read becomes null, so a
 * damaged entry costs its values but not its symbol.
 */
import { normalizeSymbol } from '../../../shared/symbols';
import { isRecord, toAmountOrNull } from '../../../shared/value-readers';
import type { RegularSessionSummary, WatchlistItem } from '../types';

/** Summaries stored with another version were computed differently, and are ignored. */
export const SUMMARY_VERSION = 4;

/**
 * Spread into new rows and returned for unusable summaries, so the five fields are null together.
 */
export const noSummary: RegularSessionSummary = {
  regularSessionPrice: null,
  regularSessionPreviousClose: null,
  regularSessionChange: null,
  regularSessionChangePercent: null,
  regularSessionDate: null,
};

/** Creates a row, which has no price yet. */
export function createWatchlistItem(
  symbol: string,
  known: Partial<WatchlistItem> = {},
): WatchlistItem {
  // `known` comes last to override the defaults. A key present in it with the value undefined
  // would also replace a default.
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
    dayVolume: null,
    lastUpdate: null,
    realtimeSource: 'snapshot',
    status: 'idle',
    marketDataProvider: null,
    marketDataMode: null,
    marketDataDelay: null,
    ...known,
  };
}

/** Returns what stays of a row without its last price, which would be old when the user comes back. */
export const keepCloses = ({ previousClose, previousCloseDate, ...item }: WatchlistItem) => ({
  previousClose,
  previousCloseDate,
  regularSessionPrice: item.regularSessionPrice,
  regularSessionPreviousClose: item.regularSessionPreviousClose,
  regularSessionChange: item.regularSessionChange,
  regularSessionChangePercent: item.regularSessionChangePercent,
  regularSessionDate: item.regularSessionDate,
});

const readDate = (value: unknown) => (typeof value === 'string' ? value : null);

/** All null if a value is missing or the version differs. */
function readSummary(entry: Record<string, unknown>): RegularSessionSummary {
  const price = toAmountOrNull(entry.regularSessionPrice);
  const previousClose = toAmountOrNull(entry.regularSessionPreviousClose);
  const change = toAmountOrNull(entry.regularSessionChange);
  const changePercent = toAmountOrNull(entry.regularSessionChangePercent);
  const date = readDate(entry.regularSessionDate);
  // Compares with null, so a change of 0 counts as present.
  const isWhole = [price, previousClose, change, changePercent, date].every(
    (value) => value !== null,
  );
  // `keepCloses` returns no version, so an entry holding only its result would lose its summary
  // here.
  if (entry.regularSessionSummaryVersion !== SUMMARY_VERSION || !isWhole) return noSummary;
  return {
    regularSessionPrice: price,
    regularSessionPreviousClose: previousClose,
    regularSessionChange: change,
    regularSessionChangePercent: changePercent,
    regularSessionDate: date,
  };
}

/** Reads the stored rows. Skips duplicates and entries without a symbol. */
export function readStoredItems(stored: readonly unknown[]): WatchlistItem[] {
  const items = new Map<string, WatchlistItem>();
  for (const value of stored) {
    // An entry may also be a bare symbol: "SPY" is read as a row with that symbol and no closes.
    const entry = isRecord(value) ? value : { symbol: value };
    const symbol = typeof entry.symbol === 'string' ? normalizeSymbol(entry.symbol) : '';
    // The first of several equal symbols wins. They are compared after normalizing.
    if (!symbol || items.has(symbol)) continue;
    // The previous close is read apart from the summary and survives a version change.
    const known = {
      previousClose: toAmountOrNull(entry.previousClose),
      previousCloseDate: readDate(entry.previousCloseDate),
      ...readSummary(entry),
    };
    items.set(symbol, createWatchlistItem(symbol, known));
  }
  // A Map keeps insertion order, so the rows come back in stored order.
  return [...items.values()];
}
