/** Aligns the start of live bars with historical ones, so that one series continues the other. */
import { addDays, toCalendarDate } from './calendar-dates';
import { etDateOf, etToInstant } from './market-time';
import { isCryptoPair } from './symbols';
import { isTradingDay, marketEarlyClose, nextTradingDay } from './trading-calendar';

const HALF_HOUR_MS = 30 * 60_000;
const DAY_MS = 86_400_000;
/** Days between January 1 of the year 1, a Monday, and 1970. */
const DAYS_BEFORE_1970 = 719_162;

/**
 * Returns the time stamp of the bar that contains an instant, both in epoch milliseconds. Null when
 * no bar of that length covers it: daily and longer bars of a share cover only the regular session.
 */
export function findBarStart(instant: number, barSeconds: number, symbol: string): number | null {
  const lengthMs = barSeconds * 1000;
  // All session boundaries fall on full or half hours.
  if (HALF_HOUR_MS % lengthMs === 0) return instant - (instant % lengthMs);
  if (lengthMs >= DAY_MS) return findDayBarStart(instant, Math.floor(lengthMs / DAY_MS), symbol);

  const date = etDateOf(instant)!;
  // Counting restarts in each session, so that no bar spans two.
  const parts = isCryptoPair(symbol) ? ['00:00'] : ['00:00', '04:00', '09:30', closeOf(date)];
  const from = parts.map((time) => etToInstant(date, time)!).findLast((start) => start <= instant)!;
  return instant - ((instant - from) % lengthMs);
}

/** Returns when the newest closed bars ended: a bar has closed if it starts earlier than that. */
export function findClosedUntil(now: number, barSeconds: number, symbol: string): number {
  const start = findBarStart(now, barSeconds, symbol);
  if (start !== null) return start;
  // The market is closed, but a bar of several days may go on when it opens.
  const today = etDateOf(now)!;
  const isBeforeOpen = now < etToInstant(today, '09:30')!;
  const nextDay = nextTradingDay(isBeforeOpen ? today : addDays(today, 1));
  return Math.min(now, findBarStart(etToInstant(nextDay, '09:30')!, barSeconds, symbol)!);
}

function closeOf(date: string): string {
  return marketEarlyClose(date) ? '13:00' : '16:00';
}

function findDayBarStart(instant: number, days: number, symbol: string): number | null {
  const isCrypto = isCryptoPair(symbol);
  const startOf = (date: string) => etToInstant(date, isCrypto ? '00:00' : '09:30')!;
  // Crypto days are UTC days, stamped at midnight ET, so their first hours precede the stamp.
  const today = isCrypto ? toCalendarDate(instant) : etDateOf(instant)!;
  const isOpen = instant >= startOf(today) && instant < etToInstant(today, closeOf(today))!;
  if (!isCrypto && !(isTradingDay(today) && isOpen)) return null;
  let first = addDays(today, -((Date.parse(today) / DAY_MS + DAYS_BEFORE_1970) % days));
  while (!isCrypto && !isTradingDay(first)) first = addDays(first, 1);
  return startOf(first);
}
