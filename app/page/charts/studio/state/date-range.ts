/** The dates of a historical load, as YYYY-MM-DD, and the bar sizes that their span allows. */
import { parseCalendarDate } from '../../../../shared/calendar-dates';
import { historicalRangeLimit } from '../../../../shared/historical-range-limit';
import { chartBarSizeValues } from '../config';

export interface DateRange {
  startDate: string;
  endDate: string;
}

export const isCalendarDate = (text: string): boolean => parseCalendarDate(text) !== null;

/** DD/MM/YYYY. Text that isn't a date is returned unchanged. */
export function isoToDisplayDate(text: string): string {
  return isCalendarDate(text) ? text.split('-').reverse().join('/') : text;
}

/** Parses YYYY-MM-DD, or day, month and year. Returns null unless that day exists. */
export function parseDisplayDate(input: string): string | null {
  const text = input.trim();
  const [, day = '', month = '', year] =
    /^(\d{1,2})[/.\- ](\d{1,2})[/.\- ]([1-9]\d{3})$/.exec(text) ?? [];
  const date = year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : text;
  return isCalendarDate(date) ? date : null;
}

export function clampStartToEnd(date: string, bound: string): string {
  return isCalendarDate(date) && date > bound ? bound : date;
}

export function isSpanAllowed({ startDate, endDate }: DateRange, barSize: string): boolean {
  return (
    isCalendarDate(startDate) &&
    isCalendarDate(endDate) &&
    endDate >= startDate &&
    endDate <= historicalRangeLimit(startDate, barSize).latestEndDate
  );
}

/** Keeps the current bar size if the range allows it or no other; else picks the shortest allowed. */
export function pickAllowedBarSize(range: DateRange, current: string): string {
  const candidates = [current, ...chartBarSizeValues];
  return candidates.find((barSize) => isSpanAllowed(range, barSize)) ?? current;
}

export function isMultiDay({ startDate, endDate }: DateRange): boolean {
  return Boolean(startDate && endDate) && startDate !== endDate;
}

export function describeRange(range: DateRange): string {
  const { startDate, endDate } = range;
  return isMultiDay(range) ? `${startDate} to ${endDate}` : startDate || endDate;
}

/** As in "SPY on 2026-01-05". */
export const describePeriod = (range: DateRange): string =>
  `${isMultiDay(range) ? 'from' : 'on'} ${describeRange(range)}`;

export const isSecondsBarSize = (barSize: string): boolean => /sec/i.test(barSize);
