/** The days by which the screen loads its data, by the calendar of holidays and early closes. */
import { addDays } from '../../shared/calendar-dates';
import { etDateOf, etMinutesOfDay } from '../../shared/market-time';
import { isCryptoPair } from '../../shared/symbols';
import {
  isTradingDay,
  latestTradingDay,
  regularCloseOn,
  sessionMinutes,
} from '../../shared/trading-calendar';

function readClock(now: number): { date: string; minutes: number } {
  return { date: etDateOf(now)!, minutes: etMinutesOfDay(now)! };
}

/** The symbol doesn't trade: at night, at weekends and on holidays, when only pairs do. */
export function isMarketAsleep(symbol: string, now = Date.now()): boolean {
  if (isCryptoPair(symbol)) return false;
  const { date, minutes } = readClock(now);
  const { premarketOpen, extendedClose } = sessionMinutes;
  return !isTradingDay(date) || minutes < premarketOpen || minutes >= extendedClose;
}

/** The last trading day before a date. */
export const previousSessionDate = (date: string): string => latestTradingDay(addDays(date, -1));

/** The newest day whose regular session is over: today's from its close on. */
export function lastCompletedSessionDate(now = Date.now()): string {
  const { date, minutes } = readClock(now);
  const isOver = isTradingDay(date) && minutes >= regularCloseOn(date);
  return isOver ? date : previousSessionDate(date);
}

/** The day that charts show: today, or the last one with trading while the market sleeps. */
export function currentTradingDate(symbol: string, now = Date.now()): string {
  return isMarketAsleep(symbol, now) ? lastCompletedSessionDate(now) : readClock(now).date;
}
