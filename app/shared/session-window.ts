/** The ET hours in which a strategy runs. */
import { readText } from './value-readers';

export const DEFAULT_SESSION_START = '09:30';
export const DEFAULT_SESSION_END = '16:00';
const RTH_START_MINUTES = 570;
const RTH_END_MINUTES = 960;

/** Reads H:MM or HH:MM, and ignores what follows. */
function hhmmToMinutes(text: unknown, fallback: number): number {
  const [, hour, minute] = (/^(\d{1,2}):(\d{2})/.exec(readText(text).trim()) ?? []).map(Number);
  if (hour === undefined || minute === undefined || hour > 23 || minute > 59) return fallback;
  return hour * 60 + minute;
}

/** Minutes since midnight. An invalid time defaults to that of the regular session. */
export function readSessionMinutes(sessionStart: unknown, sessionEnd: unknown) {
  return {
    start: hhmmToMinutes(sessionStart, RTH_START_MINUTES),
    end: hhmmToMinutes(sessionEnd, RTH_END_MINUTES),
  };
}

export function sessionNeedsExtendedHours(sessionStart: unknown, sessionEnd: unknown): boolean {
  const { start, end } = readSessionMinutes(sessionStart, sessionEnd);
  return start < RTH_START_MINUTES || end > RTH_END_MINUTES || start > end;
}

/** The time-of-day window of a request for historical bars. */
export function barClockWindow(extendedHours: boolean) {
  return extendedHours
    ? { startTime: '04:00:00', endTime: '20:00:00' }
    : { startTime: '09:30:00', endTime: '16:00:00' };
}
