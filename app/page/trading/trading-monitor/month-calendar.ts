import { addDays, parseCalendarDate, weekdayOf } from '../../../shared/calendar-dates';
import type { TradingPerformanceMonthlyReply } from '../../../shared/trading-performance';

export type DayResult = TradingPerformanceMonthlyReply['daily'][number];

export interface CalendarDay {
  /** YYYY-MM-DD. */
  date: string;
  inMonth: boolean;
  /** Absent on days without trades. */
  result?: DayResult;
}

export interface CalendarWeek {
  label: string;
  days: CalendarDay[];
  netPnl: number;
  executions: number;
}

/** The weeks of a month (YYYY-MM), Sunday to Saturday; empty if the month is invalid. */
export function buildMonthCalendar(month: string, daily: readonly DayResult[]): CalendarWeek[] {
  const first = `${month}-01`;
  if (parseCalendarDate(first) === null) return [];
  const results = new Map(daily.map((result) => [result.date, result]));
  const weeks: CalendarWeek[] = [];
  for (
    let sunday = addDays(first, -weekdayOf(first));
    sunday.slice(0, 7) <= month;
    sunday = addDays(sunday, 7)
  ) {
    const days = Array.from({ length: 7 }, (_, weekday): CalendarDay => {
      const date = addDays(sunday, weekday);
      return { date, inMonth: date.startsWith(month), result: results.get(date) };
    });
    const ofMonth = days.flatMap(({ inMonth, result }) => (inMonth && result ? [result] : []));
    weeks.push({
      label: `W${weeks.length + 1}`,
      days,
      netPnl: ofMonth.reduce((sum, { netPnl }) => sum + netPnl, 0),
      executions: ofMonth.reduce((sum, { aggregatedTrades }) => sum + aggregatedTrades, 0),
    });
  }
  return weeks;
}
