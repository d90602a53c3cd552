/** Readers for untrusted values of unknown type. */

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Converts strings, numbers and booleans to a string; anything else becomes empty. */
export function readText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'bigint' || typeof value === 'boolean'
    ? String(value)
    : '';
}

/** Returns an empty object for anything but a plain object. */
export function readRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** Returns an empty array for anything but an array. */
export function readList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

const notDecimal = /^\s*0[box]/i;

/** Accepts a number or a decimal string, ignoring outer whitespace. Whitespace alone is 0. */
export function toFiniteNumberOrNull(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value === 'boolean') return Number(value);
  if (typeof value !== 'string' || value === '' || notDecimal.test(value)) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** Whether a value is a valid TCP port. */
export function isPort(number: number): boolean {
  return Number.isInteger(number) && number >= 1 && number <= 65_535;
}

/** For money, prices, shares and settings: booleans and blank strings are null, not numbers. */
export function toAmountOrNull(value: unknown): number | null {
  const isNone = typeof value === 'boolean' || (typeof value === 'string' && !value.trim());
  return isNone ? null : toFiniteNumberOrNull(value);
}

/** Only the text "false" and empty values are false, so "0" and "no" are true. */
export function toBooleanFlag(value: unknown): boolean {
  if (typeof value !== 'string') return Boolean(value);
  const text = value.trim().toLowerCase();
  if (text === 'true') return true;
  return text !== 'false' && value !== '';
}

/** Parses a boolean setting from its common spellings. */
export function parseBooleanSetting(value: unknown, fallback: boolean): boolean {
  switch (readText(value).trim().toLowerCase()) {
    case '1':
    case 'true':
    case 'yes':
    case 'on':
    case 'enabled':
      return true;
    case '0':
    case 'false':
    case 'no':
    case 'off':
    case 'disabled':
      return false;
    default:
      return fallback;
  }
}

/**
 * Returns the value of the first existing key, even if it is invalid: later keys are not a
 * fallback.
 */
export function firstPresent(record: Record<string, unknown>, keys: readonly string[]): unknown {
  for (const key of keys) {
    const value = record[key];
    if (value !== undefined && value !== null) return value;
  }
  return null;
}

/** A date, epoch milliseconds, or a date-time string. */
export type Instant = Date | number | string;

/** Returns epoch milliseconds, or null for an invalid time. */
export function toMilliseconds(value: Instant | null | undefined): number | null {
  if (value === null || value === undefined || value === '') return null;
  // Stored records may hold any JSON value where a time belongs.
  if (typeof value === 'object' && !(value instanceof Date)) return null;
  const milliseconds = new Date(value).getTime();
  return Number.isNaN(milliseconds) ? null : milliseconds;
}

/** Returns whole epoch seconds, as charts need them, or NaN for an invalid time. */
export function toEpochSeconds(date: string): number {
  return Math.floor(Date.parse(date) / 1000);
}

/** Returns a date or time string as written, or null if it is invalid. */
export function readDateText(value: unknown): string | null {
  return typeof value === 'string' && toMilliseconds(value) !== null ? value : null;
}

/** Returns ISO 8601 UTC with milliseconds, or null for an invalid time. */
export function safeIsoDate(value: Instant | null | undefined): string | null {
  const milliseconds = toMilliseconds(value);
  return milliseconds === null ? null : new Date(milliseconds).toISOString();
}
