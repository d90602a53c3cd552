import { addDays, isWeekend, weekdayOf } from './calendar-dates';
import { etDateOf, etMinutesOfDay } from './market-time';
import type { Instant } from './value-readers';

/** The trading day of the US stock market, in minutes after midnight in Eastern Time. */
export const sessionMinutes = {
  premarketOpen: 4 * 60,
  regularOpen: 9 * 60 + 30,
  earlyClose: 13 * 60,
  regularClose: 16 * 60,
  extendedClose: 20 * 60,
} as const;

export type SessionPhase = 'premarket' | 'open' | 'intraday';

/** The first hour of the regular session counts as its opening. An unknown time is intraday. */
export function sessionPhase(instant: Instant | null | undefined): SessionPhase {
  const minutes = etMinutesOfDay(instant);
  if (minutes === null || minutes < sessionMinutes.premarketOpen) return 'intraday';
  if (minutes < sessionMinutes.regularOpen) return 'premarket';
  return minutes < sessionMinutes.regularOpen + 60 ? 'open' : 'intraday';
}

const MONDAY = 1;
const THURSDAY = 4;
const THANKSGIVING = 'Thanksgiving Day';

function dateOf(year: number, month: number, day: number): string {
  return `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}

/** Returns the first such weekday on or after a date. */
function weekdayFrom(date: string, weekday: number): string {
  return addDays(date, (weekday - weekdayOf(date) + 7) % 7);
}

/** A Saturday holiday is observed on Friday, a Sunday one on Monday. */
function observed(date: string): string {
  const weekday = weekdayOf(date);
  if (weekday === 6) return addDays(date, -1);
  return weekday === 0 ? addDays(date, 1) : date;
}

/** By the anonymous Gregorian algorithm. */
function easterSunday(year: number): string {
  const yearOfMoonCycle = year % 19;
  const century = Math.floor(year / 100);
  const yearOfCentury = year % 100;
  const moonCorrection = Math.floor((century - Math.floor((century + 8) / 25) + 1) / 3);
  const epact =
    (19 * yearOfMoonCycle + century - Math.floor(century / 4) - moonCorrection + 15) % 30;
  const daysToSunday =
    (32 + 2 * (century % 4) + 2 * Math.floor(yearOfCentury / 4) - epact - (yearOfCentury % 4)) % 7;
  const lateMoon = Math.floor((yearOfMoonCycle + 11 * epact + 22 * daysToSunday) / 451);
  const daysFromMarch22 = epact + daysToSunday - 7 * lateMoon;
  return addDays(dateOf(year, 3, 22), daysFromMarch22);
}

function findHolidays(year: number): Map<string, string> {
  const holidays = new Map([
    [observed(dateOf(year, 1, 1)), "New Year's Day"],
    [weekdayFrom(dateOf(year, 1, 15), MONDAY), 'Martin Luther King Jr. Day'],
    [weekdayFrom(dateOf(year, 2, 15), MONDAY), "Washington's Birthday"],
    [addDays(easterSunday(year), -2), 'Good Friday'],
    [weekdayFrom(dateOf(year, 5, 25), MONDAY), 'Memorial Day'],
    [observed(dateOf(year, 7, 4)), 'Independence Day'],
    [weekdayFrom(dateOf(year, 9, 1), MONDAY), 'Labor Day'],
    [weekdayFrom(dateOf(year, 11, 22), THURSDAY), THANKSGIVING],
    [observed(dateOf(year, 12, 25)), 'Christmas Day'],
  ]);
  if (year >= 2022) {
    holidays.set(observed(dateOf(year, 6, 19)), 'Juneteenth National Independence Day');
  }
  if (year === 2025) holidays.set('2025-01-09', 'National Day of Mourning');
  return holidays;
}

const holidaysOfYears = new Map<number, ReadonlyMap<string, string>>();

/**
 * Returns the dates on which the New York Stock Exchange is closed, each with its holiday's name.
 */
export function marketHolidaysForYear(year: number): ReadonlyMap<string, string> {
  const holidays = holidaysOfYears.get(year) ?? findHolidays(year);
  holidaysOfYears.set(year, holidays);
  return holidays;
}

/**
 * Returns the name of the holiday on a date, or null. When New Year's Day is a Saturday, the Friday
 * before is a normal trading day, because it belongs to the previous year.
 */
export function marketHoliday(date: string): string | null {
  return marketHolidaysForYear(Number(date.slice(0, 4))).get(date) ?? null;
}

export function isTradingDay(date: string): boolean {
  return !isWeekend(date) && marketHoliday(date) === null;
}

/** Returns the date itself if the market opens on it, else the last trading day before it. */
export function latestTradingDay(date: string): string {
  return isTradingDay(date) ? date : latestTradingDay(addDays(date, -1));
}

/** Returns the date itself if the market opens on it, else the first trading day after it. */
export function nextTradingDay(date: string): string {
  return isTradingDay(date) ? date : nextTradingDay(addDays(date, 1));
}

/** Returns why the regular session ends at 13:00 on a date, or null when it doesn't. */
export function marketEarlyClose(date: string): string | null {
  if (!isTradingDay(date)) return null;
  const year = Number(date.slice(0, 4));
  if (marketHoliday(addDays(date, -1)) === THANKSGIVING) return 'Day after Thanksgiving';
  // If July 3 or December 24 is a Friday, it is the observed holiday itself.
  if (date === dateOf(year, 7, 3)) return 'Day before Independence Day';
  return date === dateOf(year, 12, 24) ? 'Christmas Eve' : null;
}

/**
 * Returns the end of the regular session of a trading day, in minutes after midnight in Eastern
 * Time.
 */
export function regularCloseOn(date: string): number {
  return marketEarlyClose(date) ? sessionMinutes.earlyClose : sessionMinutes.regularClose;
}

/**
 * Whether a session of the date, regular or extended, has ended since its minute `start`. An order
 * that was meant to be sent before the close must not be sent afterwards.
 */
export function hasSessionClosed(date: string, start: number, minutes: number): boolean {
  return [regularCloseOn(date), sessionMinutes.extendedClose].some(
    (close) => start < close && minutes >= close,
  );
}

/** Whether the regular session is open, according to the calendar of holidays and early closes. */
export function isRegularSession(instant: Instant): boolean {
  const date = etDateOf(instant);
  const minutes = etMinutesOfDay(instant);
  if (date === null || minutes === null || !isTradingDay(date)) return false;
  return minutes >= sessionMinutes.regularOpen && minutes < regularCloseOn(date);
}
