import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { addDays } from '../../../shared/calendar-dates';
import { listAwaitedDays } from '../../../shared/historical-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { isCryptoPair } from '../../../shared/symbols';
import { latestTradingDay } from '../../../shared/trading-calendar';
import { tradingApi } from '../../foundation/api';
import { liveBarLimit } from '../bars/live-bars';
import { readHistory } from '../bars/read-bars';

const MINUTE_SECONDS = 60;
const DAY_SECONDS = 86_400;
/** The length of a regular session. */
const SESSION_SECONDS = 6.5 * 3600;
/** For averages of 200 days, and 52-week highs. */
const DAYS_OF_DAILY_BARS = 2 * 365;
/** Enough for the usual indicators, such as an average of 200 bars. */
const MIN_INTRADAY_BARS = 200;

/**
 * Returns the first day to load for enough bars, assuming regular sessions only, as for many
 * symbols.
 */
function findFirstDay(day: string, barSeconds: number): string {
  if (barSeconds >= DAY_SECONDS) return addDays(day, -DAYS_OF_DAILY_BARS);
  const barsPerSession = Math.ceil(SESSION_SECONDS / barSeconds);
  let first = day;
  for (let bars = 0; bars < MIN_INTRADAY_BARS; bars += barsPerSession) {
    first = latestTradingDay(addDays(first, -1));
  }
  return first;
}

/**
 * Fetches the history that strategies and alerts read before live bars arrive. Bars up to one
 * minute are those of the day; longer ones, and the minutes of crypto pairs, which trade past
 * midnight, include earlier days. Rejects if days are missing. Null if no provider keeps bars this
 * short. The previous close helps to detect a bad print at the start of the day.
 */
export async function fetchBackgroundOhlc(
  symbol: string,
  day: string,
  barSize: string,
  previousClose?: number | null,
  forceRefresh = false,
): Promise<MarketBar[] | null> {
  const barSeconds = barSizeToSeconds(barSize) ?? MINUTE_SECONDS;
  const limit = liveBarLimit(barSize);
  const isShort = barSeconds < MINUTE_SECONDS;
  if (isShort || (barSeconds === MINUTE_SECONDS && !isCryptoPair(symbol))) {
    const reply = await tradingApi.getTradingMonitorOhlc(symbol, day, {
      barSize,
      extendedHours: true,
      allowBarSizeFallback: isShort,
      // The server handles chart requests first.
      priority: 'background',
    });
    const isOtherSize = reply.success && barSizeToSeconds(reply.barSize) !== barSeconds;
    return isShort && isOtherSize ? null : readHistory(reply, limit, previousClose);
  }
  const reply = await tradingApi.getHistoricalBarsForBacktest(symbol, {
    startDate: findFirstDay(day, barSeconds),
    endDate: day,
    barSize,
    ...(forceRefresh && { forceRefresh }),
  });
  const missing = reply.success ? listAwaitedDays(reply.cache, day) : [];
  if (missing.length > 0) throw new Error(reply.warnings[0] ?? `No bars for ${missing.join()}.`);
  return readHistory(reply, limit);
}
