import { addDays, toCalendarDate, weekdayOf } from '../../app/shared/calendar-dates';
import { firstTradeDate, type Instrument } from './instruments';
import { joinBars, type Phase } from './market';
import { minuteMs, MinuteTrades, type PriceBar } from './minute-trades';
import { dateAt, startOf, type DayPath } from './price-path';
import { minutesPerDay } from './day-shape';

/** A period within one market phase, in minutes after midnight. */
export interface PhaseWindow {
  phase: Phase;
  start: number;
  end: number;
}

export function phaseWindows({ kind }: Instrument, { shape: { hours } }: DayPath): PhaseWindow[] {
  if (kind === 'crypto') return [{ phase: 'regular', start: 0, end: minutesPerDay }];
  if (!hours) return [{ phase: 'post', start: 0, end: minutesPerDay }];
  return [
    { phase: 'post', start: 0, end: hours.premarketOpen },
    { phase: 'pre', start: hours.premarketOpen, end: hours.regularOpen },
    { phase: 'regular', start: hours.regularOpen, end: hours.regularClose },
    { phase: 'post', start: hours.regularClose, end: minutesPerDay },
  ];
}

/** The dates that a period covers. */
export function* datesBetween(instrument: Instrument, from: number, to: number): Generator<string> {
  let date = dateAt(instrument, Math.max(from, startOf(instrument, firstTradeDate)));
  while (startOf(instrument, date) < to) {
    yield date;
    date = addDays(date, 1);
  }
}

/** The Monday of a date's week. */
export function startOfWeek(date: string): string {
  return addDays(date, -((weekdayOf(date) + 6) % 7));
}

/** First day of the period of this many months, counted from January, that contains the date. */
export function startOfMonths(date: string, months: number): string {
  const month = Number(date.slice(5, 7)) - 1;
  return toCalendarDate(Date.UTC(Number(date.slice(0, 4)), month - (month % months)));
}

export interface Bucket {
  startsAt: number;
  endsAt: number;
  /** Null if nothing was traded. */
  bar: PriceBar | null;
}

/** Bars of this many minutes, counted from the start of the period, up to now. */
export function* bucketsOf(
  instrument: Instrument,
  path: DayPath,
  { start, end }: Pick<PhaseWindow, 'start' | 'end'>,
  minutes: number,
  now: number,
): Generator<Bucket> {
  for (let first = start; first < end; first += minutes) {
    const startsAt = path.startsAt + first * minuteMs;
    if (startsAt > now) return;
    const behind = Math.min(first + minutes, end);
    let bar: PriceBar | null = null;
    for (let minute = first; minute < behind; minute++) {
      if (path.volumes[minute] === 0) continue;
      const trades = new MinuteTrades(instrument, path, minute);
      const next = trades.bar(trades.countUntil(now));
      if (next) bar = joinBars(bar, next);
    }
    yield { startsAt, endsAt: path.startsAt + behind * minuteMs, bar };
  }
}
