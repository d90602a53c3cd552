import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import { cachedRequest, tradingApi, type RequestTable } from '../../foundation/api';
import { liveBarLimit } from '../bars/live-bars';
import { readHistory } from '../bars/read-bars';

const DAY_SECONDS = 86_400;
/** Strategies that come and go ask again for what others have just read. */
const SHARED_MS = 60_000;

const requests: RequestTable<MarketBar[]> = new Map();

function durationOf(barSize: string): string {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  if (seconds < 60) return '2 H';
  if (seconds < DAY_SECONDS) return '1 D';
  return seconds < 7 * DAY_SECONDS ? '2 Y' : '5 Y';
}

/** What a strategy reads before live bars reach it. The server answers charts first. */
export function fetchBackgroundOhlc(
  symbol: string,
  chartDate: string,
  barSize: string,
): Promise<MarketBar[]> {
  const key = JSON.stringify([symbol.trim().toUpperCase(), chartDate, barSize]);
  const promise = cachedRequest(requests, key, SHARED_MS, async () => {
    const reply = await tradingApi.getTradingMonitorOhlc(symbol, chartDate, {
      barSize,
      duration: durationOf(barSize),
      extendedHours: true,
      priority: 'background',
    });
    return readHistory(reply, liveBarLimit(barSize));
  });
  // A failure is no answer: the next who asks tries again.
  promise.catch(() => requests.delete(key));
  return promise;
}
