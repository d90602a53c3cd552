/** The closes of the last regular sessions, which rows show beside an extended-hours price. */
import { etDateOf } from '../../../shared/market-time';
import { findPriceSplit } from '../../../shared/split-ratio';
import { isCryptoPair } from '../../../shared/symbols';
import { cachedRequest, tradingApi, type RequestTable } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import { readHistory } from '../bars/read-bars';
import type { Desk } from '../desk/desk';
import { changeItem } from '../list/list-changes';
import { currentTradingDate, lastCompletedSessionDate, previousSessionDate } from '../market-day';
import type { WatchlistItem } from '../types';

const logger = createLogger('WatchList');

export interface RegularCloseSummary {
  close: number;
  /** YYYY-MM-DD in Eastern Time. */
  date: string;
  priorClose: number | null;
  change: number | null;
  changePercent: number | null;
}

const SHARED_MS = 60_000;
const summaries: RequestTable<RegularCloseSummary | null> = new Map();

async function fetchClose(symbol: string, date: string): Promise<number | null> {
  const reply = await tradingApi.getTradingMonitorOhlc(symbol, date, {
    barSize: '1 day',
    startTime: '09:30:00',
    endTime: '16:00:00',
    forceRefresh: true,
    priority: 'background',
  });
  return readHistory(reply).at(-1)?.close ?? null;
}

async function fetchSummary(symbol: string, date: string): Promise<RegularCloseSummary | null> {
  const [close, priorClose] = await Promise.all([
    fetchClose(symbol, date),
    fetchClose(symbol, previousSessionDate(date)),
  ]);
  if (close === null) return null;
  const change = priorClose === null ? null : close - priorClose;
  const changePercent = change === null || !priorClose ? null : (change / priorClose) * 100;
  return { close, date, priorClose, change, changePercent };
}

/** Null for a crypto pair, which has no close, and if the request fails. */
export async function fetchRegularCloseSummary(
  symbol: string,
): Promise<RegularCloseSummary | null> {
  if (isCryptoPair(symbol)) return null;
  const ticker = symbol.trim().toUpperCase();
  const date = lastCompletedSessionDate();
  try {
    return await cachedRequest(summaries, `${ticker} ${date}`, SHARED_MS, () =>
      fetchSummary(ticker, date),
    );
  } catch (error) {
    logger.error(`Failed to fetch regular close summary for ${ticker}:`, error);
    return null;
  }
}

/**
 * The close that the day's change is measured from; in the evening still that of the day before.
 * Null if the symbol didn't trade then.
 */
export function previousCloseOf(
  symbol: string,
  { close, priorClose, date }: RegularCloseSummary,
): number | null {
  return date === currentTradingDate(symbol) ? priorClose : close;
}

/** Returns the close that a position's daily P&L counts from. */
export async function fetchCloseBeforeToday(
  symbol: string,
): Promise<{ close: number | null } | null> {
  const summary = await fetchRegularCloseSummary(symbol);
  if (!summary) return null;
  const isOfToday = summary.date === etDateOf(Date.now());
  return { close: isOfToday ? summary.priorClose : summary.close };
}

/**
 * Whether the row's summary is missing, outdated or inconsistent. One that wasn't confirmed today
 * may predate a split.
 */
export function needsRegularCloseRefresh(item: WatchlistItem): boolean {
  if (isCryptoPair(item.symbol)) return false;
  const { regularSessionPrice: price, regularSessionPreviousClose: previousClose } = item;
  const { regularSessionChange: change, regularSessionChangePercent: percent } = item;
  if (item.regularSessionDate !== lastCompletedSessionDate()) return true;
  if ((item.previousCloseDate ?? '') < currentTradingDate(item.symbol)) return true;
  if (price === null || !previousClose || change === null || percent === null) return true;
  const difference = price - previousClose;
  return (
    Math.abs(change - difference) >= 0.005 ||
    Math.abs(percent - (difference / previousClose) * 100) >= 0.01
  );
}

/** Returns the price of a row that has missed the last session, or on whose price a split has come since. */
function renewPrice(
  item: WatchlistItem,
  { date, close, priorClose, change, changePercent }: RegularCloseSummary,
): Partial<WatchlistItem> {
  const day = etDateOf(item.lastUpdate);
  if (day !== null && day < date) {
    const unknown = { afterHoursChange: null, afterHoursChangePercent: null };
    return { lastPrice: close, change, changePercent, ...unknown };
  }
  const isOfSession = item.previousCloseDate === date && day === date;
  const split = isOfSession ? findPriceSplit(item.previousClose, priorClose) : 1;
  const rescale = (price: number | null) => price && price / split;
  return {
    lastPrice: rescale(item.lastPrice),
    change: rescale(item.change),
    afterHoursChange: rescale(item.afterHoursChange),
  };
}

export function applyRegularClose(
  { list }: Desk,
  symbol: string,
  summary: RegularCloseSummary,
): void {
  const { close, date, priorClose, change, changePercent } = summary;
  changeItem(list, symbol, (item) => ({
    ...item,
    ...renewPrice(item, summary),
    previousClose: previousCloseOf(symbol, summary) ?? item.previousClose,
    previousCloseDate: currentTradingDate(symbol),
    regularSessionPrice: close,
    regularSessionPreviousClose: priorClose,
    regularSessionChange: change,
    regularSessionChangePercent: changePercent,
    regularSessionDate: date,
  }));
}
