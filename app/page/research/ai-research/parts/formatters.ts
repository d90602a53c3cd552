/** Each formatter returns a dash for a missing value. */
import { parseCalendarDate } from '../../../../shared/calendar-dates';
import { toMilliseconds } from '../../../../shared/value-readers';
import {
  absentFigure,
  formatCalendarDate,
  isFigure,
  type CompactStep,
  type Figure,
} from '../../../foundation/format';

const largeSteps: readonly CompactStep[] = [
  [1e12, 2, 'T'],
  [1e9, 2, 'B'],
  [1e6, 2, 'M'],
];

function formatInSteps(value: Figure, steps: readonly CompactStep[]): string {
  if (!isFigure(value)) return absentFigure;
  const [divisor, decimals, letter] = steps.find(([from]) => Math.abs(value) >= from) ?? [1, 2, ''];
  return (value / divisor).toFixed(decimals) + letter;
}

/** Adds a dollar sign after the minus of a formatted number. A dash stays unchanged. */
export const withDollar = (text: string): string =>
  text === absentFigure ? text : text.replace(/^-?/, '$&$$');

/** `-3.20B`, `2.5K`, `12.00`. */
export const formatLargeNumber = (value: Figure): string =>
  formatInSteps(value, [...largeSteps, [1e3, 1, 'K']]);

/** `$1.20B`, `-$2.50M`, `$950000.00`. */
export const formatLargeUsd = (value: Figure): string =>
  withDollar(formatInSteps(value, largeSteps));

/** `1,500.50`, in the user's locale. */
export function formatFixedNumber(value: Figure, decimals = 2): string {
  if (!isFigure(value)) return absentFigure;
  return value.toLocaleString(undefined, {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  });
}

export const formatDollars = (value: Figure, decimals = 2): string =>
  withDollar(formatFixedNumber(value, decimals));

/** A price target: `$250`, `$12.50`, `$0.60`. */
export const formatTarget = (value: Figure): string =>
  formatDollars(value, isFigure(value) && value < 100 && !Number.isInteger(value) ? 2 : 0);

/** `Jun 05, 2024`, the same day in every time zone. Invalid dates are returned unchanged. */
export function formatFilingDate(
  text: string | null | undefined,
  day: 'numeric' | '2-digit' = '2-digit',
): string {
  if (!text) return absentFigure;
  const date = text.slice(0, 10);
  if (parseCalendarDate(date) === null) return text;
  return formatCalendarDate(date, { month: 'short', day, year: 'numeric' });
}

/** Formats the SEC's fiscal year end: `1231` becomes `Dec 31`. */
export function formatYearEnd(monthAndDay: string): string {
  // A leap year, so that February 29 is valid.
  const date = monthAndDay.replace(/^(\d\d)(\d\d)$/, '2024-$1-$2');
  if (parseCalendarDate(date) === null) return monthAndDay;
  return formatCalendarDate(date, { month: 'short', day: 'numeric' });
}

/**
 * Formats a date-time string, by default with date and time, in the user's locale and time zone.
 */
export function formatInstant(
  text: string | null | undefined,
  options?: Intl.DateTimeFormatOptions,
  locale?: string,
): string {
  const time = toMilliseconds(text);
  return time === null ? absentFigure : new Date(time).toLocaleString(locale, options);
}

/** Joins the non-empty parts with dots. */
export const joinFacts = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(' · ');
