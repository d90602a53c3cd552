/**
 * The close that a position's daily P&L counts from. At night and at weekends rows still show the
 * last session, but today's fills are those since midnight.
 */
import { etDateOf } from '../../../shared/market-time';
import { currentTradingDate } from '../market-day';
import type { WatchlistItem } from '../types';
import { fetchRegularCloseSummary } from './regular-close';

export const showsEarlierDay = (symbol: string, now = Date.now()): boolean =>
  currentTradingDate(symbol, now) !== etDateOf(now);

export function closeBeforeToday(item: WatchlistItem | undefined): number | null {
  if (!item) return null;
  return showsEarlierDay(item.symbol) ? item.regularSessionPrice : item.previousClose;
}

export async function fetchCloseBeforeToday(
  symbol: string,
): Promise<{ close: number | null } | null> {
  const summary = await fetchRegularCloseSummary(symbol);
  if (!summary) return null;
  const isOfToday = summary.date === etDateOf(Date.now());
  return { close: isOfToday ? summary.priorClose : summary.close };
}
