import { etDateOf, etSecondsOfDay, parseClock } from '../shared/market-time';
import { isCryptoPair } from '../shared/symbols';
import { isTradingDay, sessionMinutes } from '../shared/trading-calendar';

export interface OhlcDay {
  symbol: string;
  /** YYYY-MM-DD in Eastern Time. */
  date: string;
  barSize: string;
  extendedHours: boolean;
  /** The session's own opening time when left out. */
  startTime?: string | undefined;
}

/**
 * Whether a day can have no bars, so that a failure to fetch them is of no account: the market is
 * closed that day, or its session is still to come.
 */
export function isWithoutBarsYet(day: OhlcDay, now: number): boolean {
  const isIntraday = !/\b(days?|weeks?|wks?|months?)\b/i.test(day.barSize);
  if (!isIntraday || isCryptoPair(day.symbol)) return false;
  const today = etDateOf(now)!;
  if (!isTradingDay(day.date) || day.date > today) return true;
  return day.date === today && etSecondsOfDay(now)! < getOpeningSeconds(day);
}

function getOpeningSeconds({ extendedHours, startTime }: OhlcDay): number {
  const { premarketOpen, regularOpen } = sessionMinutes;
  return parseClock(startTime ?? '') ?? (extendedHours ? premarketOpen : regularOpen) * 60;
}
