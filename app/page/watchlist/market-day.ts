/** Market state and session dates, by the calendar of holidays and early closes. */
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

/**
 * Whether the symbol trades neither in regular nor extended hours: at night, at weekends and on
 * holidays. Crypto pairs always trade.
 */
export function isMarketClosed(symbol: string, now = Date.now()): boolean {
  if (isCryptoPair(symbol)) return false;
  const { date, minutes } = readClock(now);
  const { premarketOpen, extendedClose } = sessionMinutes;
  return !isTradingDay(date) || minutes < premarketOpen || minutes >= extendedClose;
}

export const previousSessionDate = (date: string): string => latestTradingDay(addDays(date, -1));

/** The latest day whose regular session has ended; today from its close on. */
export function lastCompletedSessionDate(now = Date.now()): string {
  const { date, minutes } = readClock(now);
  const isOver = isTradingDay(date) && minutes >= regularCloseOn(date);
  return isOver ? date : previousSessionDate(date);
}

/** The day that charts show: today, or the last session while the market is closed. */
export function currentTradingDate(symbol: string, now = Date.now()): string {
  return isMarketClosed(symbol, now) ? lastCompletedSessionDate(now) : readClock(now).date;
}

/** Whether the symbol has traded today, or could have. */
export const hasSessionBegun = (symbol: string, now = Date.now()): boolean =>
  currentTradingDate(symbol, now) === readClock(now).date;
