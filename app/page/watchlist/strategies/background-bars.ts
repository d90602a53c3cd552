import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { addDays } from '../../../shared/calendar-dates';
import type { MarketBar } from '../../../shared/market-bars';
import { isCryptoPair } from '../../../shared/symbols';
import { latestTradingDay } from '../../../shared/trading-calendar';
import { tradingApi } from '../../foundation/api';
import { liveBarLimit } from '../bars/live-bars';
import { readHistory } from '../bars/read-bars';

const MINUTE_SECONDS = 60;
const DAY_SECONDS = 86_400;
/** Of a regular session. */
const SESSION_SECONDS = 6.5 * 3600;
/** For averages of 200 days, and the highest price of a year. */
const DAYS_OF_DAILY_BARS = 2 * 365;
const DAYS_TO_FIND_A_LOST_ONE = 7;
/** Enough for the usual indicators, such as an average of 200 bars. */
const MIN_INTRADAY_BARS = 200;

/** Returns from which day on a series has enough bars. Many symbols trade in regular sessions only. */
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
 * Fetches what strategies and alerts read before live bars arrive: up to one-minute bars those of the
 * day, longer ones with earlier days. A pair's minutes have them too, since it trades on at midnight.
 * Rejects when days are missing. Null when no provider keeps bars that are so short. The previous
 * close tells a bad print that begins the day.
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
      // The server answers charts first.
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
  const { missingDates = [], lostDates = [] } = reply.success ? reply.cache : {};
  // A day that the provider lost long ago won't come back: waiting for it would never end.
  const isGivenUp = (date: string) =>
    lostDates.includes(date) && date < addDays(day, -DAYS_TO_FIND_A_LOST_ONE);
  const missing = missingDates.filter((date) => !isGivenUp(date));
  if (missing.length > 0) throw new Error(reply.warnings[0] ?? `No bars for ${missing.join()}.`);
  return readHistory(reply, limit);
}
