/*
 * Draws a month of trading results as a grid of weeks, with a total at the end of each row. The
 * month builder turns the loaded daily results into weeks, each week row passes its days to cells,
 * and a clicked cell sends its date back up to the store. The selected date then returns through
 * the state and marks both the cell and its week. Loading and error messages appear alongside the
 * grid, not in place of it.
 */
import { etDateOf } from '../../../shared/market-time';
import { formatCompactUsd, formatCount } from '../../foundation/format';
import { useMinuteClock } from '../../foundation/layout';
import { changeColor, classNames, Money, Panel } from '../../foundation/ui';
import { monthLabel } from './labels';
import { buildMonthCalendar, type CalendarDay, type CalendarWeek } from './month-calendar';
import type { MonitorProps } from './monitor-store';

/**
 * Sunday comes first, and the days of each week must arrive in the same order, since headings and
 * cells are matched by position alone.
 */
const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
/**
 * Seven equal columns and a fixed one for the week's total. The heading and every week row use
 * this same template, which keeps them aligned; the zero minimum lets long amounts shrink instead
 * of widening a column.
 */
const columns = 'grid grid-cols-[repeat(7,minmax(0,1fr))_84px] gap-1.5';

/** The month as a calendar; clicking a day shows its trades. */
export function CalendarCard({ state, store }: MonitorProps) {
  // The date comes from the minute clock, so a page left open can move on to the next day in New
  // York.
  const today = etDateOf(useMinuteClock())!;
  // When a loaded month is present, the grid follows it even if selectedMonth differs, so dates
  // and results belong together. With nothing loaded, the selected month is drawn without results.
  const { monthly, selectedMonth, selectedDate, monthlyLoading, monthlyError } = state;
  return (
    <Panel
      title={`Calendar · ${monthLabel(state)}`}
      actions={
        monthlyLoading && (
          <span role="status" className="flex items-center gap-2 pe-2 text-sm text-warn">
            <span aria-hidden className="size-1.5 animate-pulse rounded-full bg-current" />
            Refreshing
          </span>
        )
      }
    >
      {monthlyError && (
        <p role="alert" className="mb-3 text-loss">
          {monthlyError}
        </p>
      )}
      <div aria-hidden className={classNames(columns, 'px-1.5 pb-1.5 text-xs text-muted')}>
        {weekdays.map((weekday) => (
          <span key={weekday} className="px-2">
            {weekday}
          </span>
        ))}
        <span className="text-right">Week</span>
      </div>
      {buildMonthCalendar(monthly?.month ?? selectedMonth, monthly?.daily ?? []).map((week) => (
        <CalendarWeekRow
          key={week.label}
          week={week}
          today={today}
          selectedDate={selectedDate}
          onSelect={(date) => void store.selectDay(date)}
        />
      ))}
    </Panel>
  );
}

interface CalendarWeekRowProps {
  week: CalendarWeek;
  /** The date in New York. */
  today: string;
  selectedDate: string;
  onSelect: (date: string) => void;
}

function CalendarWeekRow({ week, today, selectedDate, onSelect }: CalendarWeekRowProps) {
  const { label, days, netPnl, executions } = week;
  // The whole row is tinted when it contains the selected day, which brings out the weekly total
  // that goes with it.
  const isSelected = days.some(({ date }) => date === selectedDate);
  return (
    <div
      className={classNames(
        columns,
        'rounded-md p-1.5',
        isSelected && 'bg-accent/5 inset-ring inset-ring-accent/25',
      )}
    >
      {days.map((day) => (
        <DayCell
          key={day.date}
          day={day}
          today={today}
          isSelected={day.date === selectedDate}
          onSelect={onSelect}
        />
      ))}
      <div className="flex flex-col items-end justify-center text-xs text-muted">
        <span>{label}</span>
        <Money value={netPnl} coloured className="text-sm font-semibold" />
        <span className="figure">{formatCount(executions, 'execution')}</span>
      </div>
    </div>
  );
}

interface DayCellProps {
  day: CalendarDay;
  today: string;
  isSelected: boolean;
  onSelect: (date: string) => void;
}

/**
 * A day outside the month can still be clicked if it has a result; without one it is disabled.
 * Days within the month stay enabled even when nothing was traded.
 */
function DayCell({ day, today, isSelected, onSelect }: DayCellProps) {
  // Dates have the form YYYY-MM-DD, so plain string comparison orders them and slice(8) gives the
  // day: '2026-03-02' becomes '02', then 2. A missing result reads "No trades" only up to today,
  // since a later day has had no chance to trade.
  const { date, inMonth, result } = day;
  return (
    <button
      type="button"
      disabled={!inMonth && !result}
      aria-pressed={isSelected}
      onClick={() => onSelect(date)}
      className={classNames(
        'flex min-h-17 min-w-0 flex-col rounded-sm border px-2 py-1.5 text-left text-xs transition-colors',
        'disabled:cursor-not-allowed disabled:opacity-35',
        isSelected ? 'border-accent bg-accent/5' : 'border-line enabled:hover:border-white/16',
        !isSelected && (result ? 'bg-raised' : 'bg-card'),
      )}
    >
      <span className="flex w-full items-baseline justify-between gap-1">
        <span
          className={classNames('figure text-sm font-medium', inMonth ? 'text-soft' : 'text-dim')}
        >
          {Number(date.slice(8))}
        </span>
        {result && (
          <span className={classNames('figure truncate', changeColor(result.netPnl))}>
            {result.netPnl > 0 && '+'}
            {formatCompactUsd(result.netPnl)}
          </span>
        )}
      </span>
      {result && (
        <>
          <Money value={result.netPnl} coloured className="truncate text-sm font-semibold" />
          <span className="figure text-soft">
            {formatCount(result.aggregatedTrades, 'execution')}
          </span>
        </>
      )}
      {!result && inMonth && date <= today && <span className="mt-auto text-soft">No trades</span>}
    </button>
  );
}
