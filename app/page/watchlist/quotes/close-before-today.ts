import { etDateOf } from '../../../shared/market-time';
import { fetchRegularCloseSummary } from './regular-close';

/** Returns the close that a position's daily P&L counts from. */
export async function fetchCloseBeforeToday(
  symbol: string,
): Promise<{ close: number | null } | null> {
  const summary = await fetchRegularCloseSummary(symbol);
  if (!summary) return null;
  const isOfToday = summary.date === etDateOf(Date.now());
  return { close: isOfToday ? summary.priorClose : summary.close };
}
