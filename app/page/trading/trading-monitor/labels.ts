import { absentFigure, formatCalendarDate } from '../../foundation/format';
import { allSymbols, type MonitorState } from './monitor-store';

/** Formats a YYYY-MM-DD date: May 3, 2024. */
export function dayLabel(date: string): string {
  return date
    ? formatCalendarDate(date, { month: 'short', day: 'numeric', year: 'numeric' })
    : absentFigure;
}

export function monthLabel({ monthly, selectedMonth }: MonitorState): string {
  if (monthly) return monthly.monthLabel;
  return selectedMonth
    ? formatCalendarDate(selectedMonth, { month: 'long', year: 'numeric' })
    : 'Select Month';
}

export function scopeLabel(symbol: string): string {
  return symbol === allSymbols ? 'All Symbols' : symbol;
}
