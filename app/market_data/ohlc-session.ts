import { isWeekend } from '../shared/calendar-dates';
import { etDateOf, etSecondsOfDay, parseClock } from '../shared/market-time';
import { isCryptoPair } from '../shared/symbols';
import { sessionMinutes } from '../shared/trading-calendar';

export interface OhlcDay {
  symbol: string;
  /** YYYY-MM-DD in Eastern Time. */
  date: string;
  barSize: string;
  extendedHours: boolean;
  /** The session's own hours when left out. */
  startTime?: string | undefined;
  endTime?: string | undefined;
}

const DAY_MS = 86_400_000;

/**
 * Whether a day without bars needs no explanation: it is a weekend, or lies ahead. Outside the
 * session's hours the last days count too, since sources are slow or closed then.
 */
export function isWithoutBarsYet(day: OhlcDay, now: number): boolean {
  const isIntraday = !/\b(days?|weeks?|wks?|months?)\b/i.test(day.barSize);
  if (!isIntraday || isCryptoPair(day.symbol)) return false;
  if (isWeekend(day.date)) return true;

  const today = etDateOf(now)!;
  if (day.date > today) return true;
  const daysBehind = (Date.parse(today) - Date.parse(day.date)) / DAY_MS;
  return daysBehind <= 3 && !isInSession(day, etSecondsOfDay(now)!);
}

function isInSession({ extendedHours, startTime, endTime }: OhlcDay, seconds: number): boolean {
  const { premarketOpen, regularOpen, regularClose, extendedClose } = sessionMinutes;
  const start = parseClock(startTime ?? '') ?? (extendedHours ? premarketOpen : regularOpen) * 60;
  const end = parseClock(endTime ?? '') ?? (extendedHours ? extendedClose : regularClose) * 60;
  return seconds >= start && seconds < end;
}
