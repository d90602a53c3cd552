import { barSizeToSeconds } from './bar-sizes';
import { parseCalendarDate } from './calendar-dates';

function limitYears(barSize: string): number {
  const seconds = barSizeToSeconds(barSize) ?? 0;
  if (seconds < 15 * 60) return 1;
  return seconds < 86_400 ? 2 : 5;
}

function addYears(date: string, years: number): string {
  const sameDay = `${Number(date.slice(0, 4)) + years}${date.slice(4)}`;
  // Only February 29 may be missing in another year.
  return parseCalendarDate(sameDay) === null ? sameDay.replace('02-29', '02-28') : sameDay;
}

/** Returns the longest date range that one request may cover, which depends on the bar size. */
export function historicalRangeLimit(
  startDate: string,
  barSize: string,
): { latestEndDate: string; label: string } {
  const years = limitYears(barSize);
  return {
    latestEndDate: addYears(startDate, years),
    label: years === 1 ? '1 year' : `${years} years`,
  };
}
