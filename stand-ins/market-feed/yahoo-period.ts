/*
 * Turns the query of a chart request into a period in epoch milliseconds, and refuses what an
 * intraday interval cannot serve. The period is read first and then checked against the limits of
 * its interval. Both steps refuse by throwing ChartError, whose status, code and message end up in
 * the reply.
 */
import { addDays } from '../../app/shared/calendar-dates';
import type { Instrument } from './instruments';
import type { Market } from './market';
import { dateAt, startOf } from './price-path';

/** Minutes of each intraday interval, and how many days it is available. */
export const intradayIntervals: Record<string, { minutes: number; keptDays: number }> = {
  '1m': { minutes: 1, keptDays: 30 },
  '2m': { minutes: 2, keptDays: 60 },
  '5m': { minutes: 5, keptDays: 60 },
  '15m': { minutes: 15, keptDays: 60 },
  '30m': { minutes: 30, keptDays: 60 },
  '60m': { minutes: 60, keptDays: 730 },
  '90m': { minutes: 90, keptDays: 60 },
  '1h': { minutes: 60, keptDays: 730 },
};
export const dailyIntervals = ['1d', '5d', '1wk', '1mo', '3mo'];
const dayMs = 86_400_000;
const maxMinuteRequestMs = 8 * dayMs;

export interface Period {
  from: number;
  to: number;
}

export class ChartError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    description: string,
  ) {
    super(description);
  }
}

export function writePeriod({ from, to }: Period): string {
  return `startDate = ${Math.floor(from / 1000)}, endDate = ${Math.floor(to / 1000)}`;
}

/** First of the last N days that have a session. */
function firstOfLastSessions(market: Market, instrument: Instrument, days: number, now: number) {
  let date = dateAt(instrument, now);
  // Counts back from today, which counts only if it has a session. From a Monday with one, 3 days
  // normally lead to Thursday.
  for (let found = 0; ; date = addDays(date, -1)) {
    if (market.dayOf(instrument, date, now).session && ++found === days) return date;
  }
}

export function readPeriod(
  market: Market,
  instrument: Instrument,
  query: URLSearchParams,
  now: number,
): Period {
  if (query.has('period1') || query.has('period2')) {
    // A missing period1 becomes 0, the start of 1970. Text that is no number becomes NaN, which
    // fails the comparison below and is refused.
    const from = Number(query.get('period1')) * 1000;
    const to = Number(query.get('period2') ?? now / 1000) * 1000;
    if (from < to) return { from, to };
    throw new ChartError(
      400,
      'Bad Request',
      `Invalid input - start date cannot be after end date. ${writePeriod({ from, to })}`,
    );
  }
  const range = query.get('range') ?? '1d';
  const [, length, unit] = /^(\d+)(d|wk|mo|y)$/.exec(range) ?? [];
  const count = Number(length);
  const start = new Date(now);
  // The search raises its count before comparing, so it would never stop at 0. Instead, 0d falls
  // through to the last error.
  if (unit === 'd' && count > 0) {
    const date = firstOfLastSessions(market, instrument, count, now);
    return { from: startOf(instrument, date), to: now };
  }
  // The time of day is kept. Months can overflow: 31 March less 1mo becomes 2 or 3 March.
  if (unit === 'wk') start.setUTCDate(start.getUTCDate() - 7 * count);
  else if (unit === 'mo') start.setUTCMonth(start.getUTCMonth() - count);
  else if (unit === 'y') start.setUTCFullYear(start.getUTCFullYear() - count);
  else if (range === 'ytd') start.setUTCMonth(0, 1);
  else if (range === 'max') return { from: 0, to: now };
  else throw new ChartError(422, 'Unprocessable Entity', `Invalid input - range=${range}`);
  return { from: start.getTime(), to: now };
}

/** Intraday bars are kept for a limited time, and each request may cover only part of it. */
export function checkKept(interval: string, period: Period, now: number): void {
  const keptDays = intradayIntervals[interval]?.keptDays ?? Infinity;
  const refuse = (reason: string) => {
    const description = `${interval} data not available. ${writePeriod(period)}. ${reason}`;
    throw new ChartError(422, 'Unprocessable Entity', description);
  };
  // Exactly 8 days pass. A period both too long and too old is refused for its length, since
  // refusing throws.
  if (interval === '1m' && period.to - period.from > maxMinuteRequestMs) {
    refuse('Only 8 days worth of 1m granularity data are allowed to be fetched per request.');
  }
  if (period.from < now - keptDays * dayMs) {
    refuse(`The requested range must be within the last ${keptDays} days.`);
  }
}
