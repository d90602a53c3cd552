import { parseCalendarDate, toCalendarDate } from './calendar-dates';
import { toMilliseconds, type Instant } from './value-readers';

/** The market's clock: Eastern Time (ET), including daylight saving time. */
export const MARKET_TIME_ZONE = 'America/New_York';

const SECOND_MS = 1000;
const DAY_MS = 86_400_000;

const clock = new Intl.DateTimeFormat('en-US', {
  timeZone: MARKET_TIME_ZONE,
  // `hour12: false` would format midnight as 24.
  hourCycle: 'h23',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
});

function readOffset(instant: number): number {
  const parts: Record<string, number> = {};
  for (const { type, value } of clock.formatToParts(instant)) parts[type] = Number(value);
  const { year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0 } = parts;
  const wallClock = Date.UTC(year, month - 1, day, hour, minute, second);
  return wallClock - Math.floor(instant / SECOND_MS) * SECOND_MS;
}

/** By UTC day; null for the two days a year on which the clocks change. */
const offsetOfDay = new Map<number, number | null>();

/**
 * Returns the offset of Eastern Time from UTC in milliseconds. Cached per day: the formatter is too
 * slow to call for each of 100,000 bars.
 */
function offsetAt(instant: number): number {
  const day = Math.floor(instant / DAY_MS);
  let offset = offsetOfDay.get(day);
  if (offset === undefined) {
    const first = readOffset(day * DAY_MS);
    offset = first === readOffset((day + 1) * DAY_MS) ? first : null;
    offsetOfDay.set(day, offset);
  }
  return offset ?? readOffset(instant);
}

/** Returns the ET wall-clock time as epoch milliseconds, as if it were UTC. */
export function toWallClock(instant: Instant | null | undefined): number | null {
  const milliseconds = toMilliseconds(instant);
  return milliseconds === null ? null : milliseconds + offsetAt(milliseconds);
}

const dateOfDay = new Map<number, string>();

function dateOf(wallClock: number): string {
  const day = Math.floor(wallClock / DAY_MS);
  let date = dateOfDay.get(day);
  if (date === undefined) {
    date = toCalendarDate(wallClock);
    dateOfDay.set(day, date);
  }
  return date;
}

function secondsOf(wallClock: number): number {
  return Math.floor((wallClock - Math.floor(wallClock / DAY_MS) * DAY_MS) / SECOND_MS);
}

function timeOf(wallClock: number): string {
  const seconds = secondsOf(wallClock);
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}

/** YYYY-MM-DD, or null for an invalid time, as in all functions below. */
export function etDateOf(instant: Instant | null | undefined): string | null {
  const wallClock = toWallClock(instant);
  return wallClock === null ? null : dateOf(wallClock);
}

/** HH:MM:SS, from 00 to 23 hours. */
export function etTimeOf(instant: Instant | null | undefined): string | null {
  const wallClock = toWallClock(instant);
  return wallClock === null ? null : timeOf(wallClock);
}

/** "YYYY-MM-DD HH:MM:SS ET". */
export function formatEtTimestamp(instant: Instant | null | undefined): string | null {
  const wallClock = toWallClock(instant);
  return wallClock === null ? null : `${dateOf(wallClock)} ${timeOf(wallClock)} ET`;
}

/** Whole seconds since midnight, in ET wall-clock time. */
export function etSecondsOfDay(instant: Instant | null | undefined): number | null {
  const wallClock = toWallClock(instant);
  return wallClock === null ? null : secondsOf(wallClock);
}

export function etMinutesOfDay(instant: Instant | null | undefined): number | null {
  const seconds = etSecondsOfDay(instant);
  return seconds === null ? null : Math.floor(seconds / 60);
}

/** Parses H:MM or H:MM:SS to seconds since midnight; null if invalid. */
export function parseClock(text: string): number | null {
  const [, hours, minutes, seconds = 0] =
    /^(\d{1,2}):(\d{2})(?::(\d{2}))?$/.exec(text.trim()) ?? [];
  const [h, m, s] = [Number(hours), Number(minutes), Number(seconds)];
  return h < 24 && m < 60 && s < 60 ? h * 3600 + m * 60 + s : null;
}

/**
 * Converts an ET date and time to epoch milliseconds; null if either is invalid. A time skipped by
 * DST moves an hour later; a repeated one resolves to its first occurrence.
 */
export function etToInstant(date: string, time = '00:00'): number | null {
  const midnight = parseCalendarDate(date);
  const seconds = parseClock(time);
  if (midnight === null || seconds === null) return null;
  const wallClock = midnight + seconds * SECOND_MS;
  // Read as UTC, the wall clock is a few hours early, so this is the offset before a DST change.
  const before = wallClock - offsetAt(wallClock);
  const after = wallClock - offsetAt(before);
  return offsetAt(after) === offsetAt(before) ? after : before;
}
