import { absentFigure } from '../../foundation/format';
import { allSymbols, type MonitorState } from './monitor-store';

/** A calendar date is the same day in every time zone. */
function writeDate(date: string, form: Intl.DateTimeFormatOptions): string {
  return new Date(date).toLocaleDateString(undefined, { ...form, timeZone: 'UTC' });
}

/** Of YYYY-MM-DD: May 3, 2024. */
export function dayLabel(date: string): string {
  return date ? writeDate(date, { month: 'short', day: 'numeric', year: 'numeric' }) : absentFigure;
}

export function monthLabel({ monthly, selectedMonth }: MonitorState): string {
  if (monthly) return monthly.monthLabel;
  return selectedMonth
    ? writeDate(selectedMonth, { month: 'long', year: 'numeric' })
    : 'Select Month';
}

export function scopeLabel(symbol: string): string {
  return symbol === allSymbols ? 'All Symbols' : symbol;
}
