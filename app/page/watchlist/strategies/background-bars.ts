import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { addDays } from '../../../shared/calendar-dates';
import type { MarketBar } from '../../../shared/market-bars';
import { tradingApi } from '../../foundation/api';
import { liveBarLimit } from '../bars/live-bars';
import { readHistory } from '../bars/read-bars';

const DAY_SECONDS = 86_400;
/** For averages of 200 days, and the highest price of a year. */
const DAYS_OF_DAILY_BARS = 2 * 365;

/** What a strategy reads before live bars reach it: the bars of the day, or the days of two years. */
export async function fetchBackgroundOhlc(
  symbol: string,
  day: string,
  barSize: string,
): Promise<MarketBar[]> {
  const isDaily = (barSizeToSeconds(barSize) ?? 60) >= DAY_SECONDS;
  const reply = await (isDaily
    ? tradingApi.getHistoricalBarsForBacktest(symbol, {
        startDate: addDays(day, -DAYS_OF_DAILY_BARS),
        endDate: day,
        barSize,
      })
    : tradingApi.getTradingMonitorOhlc(symbol, day, {
        barSize,
        extendedHours: true,
        // The server answers charts first.
        priority: 'background',
      }));
  return readHistory(reply, liveBarLimit(barSize));
}
