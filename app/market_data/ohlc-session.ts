import { etDateOf, etSecondsOfDay, parseClock } from '../shared/market-time';
import { isCryptoPair } from '../shared/symbols';
import { isTradingDay, sessionMinutes } from '../shared/trading-calendar';

export interface OhlcDay {
  symbol: string;
  /** YYYY-MM-DD in Eastern Time. */
  date: string;
  barSize: string;
  extendedHours: boolean;
  /** Defaults to the session's open. */
  startTime?: string | undefined;
}

/**
 * Whether a day can't have bars, so that a failed fetch is no error: the market is closed that day,
 * or the session hasn't started yet.
 */
export function canLackBars(day: OhlcDay, now: number): boolean {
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
