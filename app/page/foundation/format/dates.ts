/** Dates and times for display. Instants are epoch milliseconds. */
import { MARKET_TIME_ZONE } from '../../../shared/market-time';

type Options = Intl.DateTimeFormatOptions;

/** Returns a formatter of instants in the user's time zone, unless the options name another. */
export function createTimeFormat(options: Options, locale = 'en-US'): (time: number) => string {
  const format = new Intl.DateTimeFormat(locale, options);
  return (time) => format.format(time);
}

const createEtFormat = (options: Options, locale?: string) =>
  createTimeFormat({ ...options, timeZone: MARKET_TIME_ZONE }, locale);

const day = { month: 'short', day: 'numeric' } as const;
const paddedDay = { month: 'short', day: '2-digit' } as const;
const minute = { hour: '2-digit', minute: '2-digit' } as const;
const clock = { ...minute, second: '2-digit', hourCycle: 'h23' } as const;

/** `09:31:02`, local time. */
export const formatClock = createTimeFormat(clock);

/** `Jan 5, 09:31:02`, local time. Isolated, since figures run from left to right in Hebrew too. */
export const formatMoment = (time: number, locale: string) =>
  `\u2068${new Date(time).toLocaleString(locale, { ...day, ...clock })}\u2069`;

/** `Jan 5, 09:31`, otherwise the same. */
export const formatMomentToMinute = (time: number, locale: string) =>
  `\u2068${new Date(time).toLocaleString(locale, { ...day, ...minute, hourCycle: 'h23' })}\u2069`;

/** `Jan 5, 09:31 AM`, local time. */
export const formatDayAndMinute = createTimeFormat({ ...day, ...minute });

/** `Mar 07`, Eastern Time. */
export const formatEtDay = createEtFormat(paddedDay);

/** `Mar 07, 2024`, Eastern Time. */
export const formatEtPaddedDate = createEtFormat({ ...paddedDay, year: 'numeric' });

/** `Mar 7, 2024`, Eastern Time. */
export const formatEtDate = createEtFormat({ ...day, year: 'numeric' });

/** `2024`, Eastern Time. */
export const formatEtYear = createEtFormat({ year: 'numeric' });

/** `09:35 AM` or `09:35`, as the user's locale has it, in Eastern Time. */
export const formatEtMinute = createEtFormat(
  minute,
  new Intl.DateTimeFormat().resolvedOptions().locale,
);

/**
 * Formats a calendar date (`YYYY-MM-DD` or `YYYY-MM`), which is the same day in every time zone.
 * Uses the user's locale unless one is given.
 */
export function formatCalendarDate(date: string, options: Options, locale?: string): string {
  return new Date(date).toLocaleDateString(locale, { ...options, timeZone: 'UTC' });
}

/** `YYYY-MM-DD` in the user's time zone. */
export function localDateString(date = new Date()): string {
  // The Swedish locale writes ISO dates.
  return date.toLocaleDateString('sv-SE');
}

/** Elapsed time: `now`, `5m`, `2h`. */
export function formatAge(elapsedMs: number): string {
  const minutes = Math.floor(elapsedMs / 60_000);
  if (minutes < 1) return 'now';
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h`;
}
