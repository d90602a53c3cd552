import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, etTimeOf } from '../../../shared/market-time';
import { fetchTradingDay } from './fetch-trading-day';

const MIN_SPAN_SECONDS = 600;

/**
 * Fetches the day's bars since shortly before a time, to correct the live ones with. None if the
 * provider doesn't have this bar size.
 */
export async function fetchNewestBars(
  symbol: string,
  barSize: string,
  since: number,
): Promise<MarketBar[]> {
  const seconds = barSizeToSeconds(barSize);
  if (seconds === null) return [];
  const from = since - Math.max(5 * seconds, MIN_SPAN_SECONDS) * 1000;
  const isOfToday = etDateOf(from) === etDateOf(Date.now());
  const { bars, reply } = await fetchTradingDay(symbol, {
    barSize,
    startTime: isOfToday ? etTimeOf(from)!.slice(0, 5) : undefined,
    forceRefresh: true,
    allowBarSizeFallback: true,
    priority: 'background',
  });
  return barSizeToSeconds(reply.barSize) === seconds ? bars : [];
}
