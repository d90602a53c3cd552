/**
 * The days and hours by which the screen loads its data. They know weekends, not holidays: on a
 * holiday the server answers without bars.
 */
import { addDays, isWeekend } from '../../shared/calendar-dates';
import { etDateOf, etSecondsOfDay } from '../../shared/market-time';
import { isCryptoPair } from '../../shared/symbols';
import { sessionMinutes } from '../../shared/trading-calendar';

function readClock(now: number): { date: string; minutes: number } {
  return { date: etDateOf(now)!, minutes: etSecondsOfDay(now)! / 60 };
}

export function isRegularSession(now = Date.now()): boolean {
  const { date, minutes } = readClock(now);
  const { regularOpen, regularClose } = sessionMinutes;
  return !isWeekend(date) && minutes >= regularOpen && minutes < regularClose;
}

/** The symbol doesn't trade: at night and at weekends, when only pairs such as BTC-USD do. */
export function isMarketAsleep(symbol: string, now = Date.now()): boolean {
  if (isCryptoPair(symbol)) return false;
  const { date, minutes } = readClock(now);
  const { premarketOpen, extendedClose } = sessionMinutes;
  return isWeekend(date) || minutes < premarketOpen || minutes >= extendedClose;
}

/** The last weekday before a date. */
export function previousSessionDate(date: string): string {
  let previous = addDays(date, -1);
  while (isWeekend(previous)) previous = addDays(previous, -1);
  return previous;
}

/** The newest day whose regular session is over: today's from 16:00 on. */
export function lastCompletedSessionDate(now = Date.now()): string {
  const { date, minutes } = readClock(now);
  const isOver = !isWeekend(date) && minutes >= sessionMinutes.regularClose;
  return isOver ? date : previousSessionDate(date);
}

/** The day that charts show: today, or the last one with trading while the market sleeps. */
export function currentTradingDate(symbol: string, now = Date.now()): string {
  return isMarketAsleep(symbol, now) ? lastCompletedSessionDate(now) : readClock(now).date;
}
