/** The ET hours in which a strategy runs. */
import { barSizeToSeconds } from './bar-sizes';
import { isCryptoPair } from './symbols';
import { sessionMinutes } from './trading-calendar';
import { readText } from './value-readers';

export const REGULAR_SESSION = { sessionStart: '09:30', sessionEnd: '16:00' };
const WHOLE_DAY = { sessionStart: '00:00', sessionEnd: '23:59' };
const DAY_SECONDS = 86_400;

/** Crypto pairs such as BTC-USD trade around the clock. */
export function defaultSession(symbol: string | null | undefined) {
  return isCryptoPair(symbol ?? '') ? WHOLE_DAY : REGULAR_SESSION;
}

/** Whether a bar covers a whole trading day, so that session hours don't apply. */
export const isDailyBar = (barSize: string) => (barSizeToSeconds(barSize) ?? 0) >= DAY_SECONDS;

/** Parses H:MM or HH:MM, ignoring any text after it. */
function hhmmToMinutes(text: unknown, fallback: number): number {
  const [, hour, minute] = (/^(\d{1,2}):(\d{2})/.exec(readText(text).trim()) ?? []).map(Number);
  if (hour === undefined || minute === undefined || hour > 23 || minute > 59) return fallback;
  return hour * 60 + minute;
}

/** Minutes since midnight. An invalid time defaults to that of the regular session. */
export function readSessionMinutes(sessionStart: unknown, sessionEnd: unknown) {
  return {
    start: hhmmToMinutes(sessionStart, sessionMinutes.regularOpen),
    end: hhmmToMinutes(sessionEnd, sessionMinutes.regularClose),
  };
}

export function sessionNeedsExtendedHours(sessionStart: unknown, sessionEnd: unknown): boolean {
  const { start, end } = readSessionMinutes(sessionStart, sessionEnd);
  return start < sessionMinutes.regularOpen || end > sessionMinutes.regularClose || start > end;
}

/** Returns the time-of-day window for a historical bars request. Pairs have no session. */
export function barClockWindow(symbol: string, barSize: string, extendedHours: boolean) {
  if (isDailyBar(barSize) || isCryptoPair(symbol)) {
    return { startTime: '00:00:00', endTime: '23:59:59' };
  }
  return extendedHours
    ? { startTime: '04:00:00', endTime: '20:00:00' }
    : { startTime: '09:30:00', endTime: '16:00:00' };
}
