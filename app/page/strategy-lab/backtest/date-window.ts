import { addDays, isWeekend, toCalendarDate } from '../../../shared/calendar-dates';
import { localDateString } from '../../foundation/format';

export const backtestWindows = ['1d', '5d', '1m', '2m', '3m'] as const;
export type BacktestWindow = (typeof backtestWindows)[number];

/** Returns the date itself if it is a weekday. */
function previousWeekday(date: string): string {
  return isWeekend(date) ? previousWeekday(addDays(date, -1)) : date;
}

function subtractWeekdays(date: string, count: number): string {
  return count === 0 ? date : subtractWeekdays(previousWeekday(addDays(date, -1)), count - 1);
}

/** A day that the earlier month doesn't have overflows into the next month. */
function subtractMonths(date: string, count: number): string {
  const day = new Date(date);
  return toCalendarDate(day.setUTCMonth(day.getUTCMonth() - count));
}

/** The window ends on the last weekday before today. Holidays aren't skipped. */
export function backtestDateWindow(period: BacktestWindow, today = localDateString()) {
  const endDate = subtractWeekdays(today, 1);
  const count = Number.parseInt(period);
  const startDate = period.endsWith('d')
    ? subtractWeekdays(endDate, count - 1)
    : previousWeekday(subtractMonths(endDate, count));
  return { startDate, endDate };
}
