/*
 * Checks which phase a New York time falls in and when that phase ends, also across a long weekend
 * and on an early close.
 */
import { expect, it } from 'vitest';
import { etToInstant } from '../../../shared/market-time';
import { readTradingDay } from './trading-day';

// The last column is the end in minutes of the day: 9 * 60 + 30 is 09:30.
it.each([
  ['2026-06-10', '03:59', 'closed', '2026-06-10', 4 * 60],
  ['2026-06-10', '04:00', 'premarket', '2026-06-10', 9 * 60 + 30],
  ['2026-06-10', '15:59', 'regular', '2026-06-10', 16 * 60],
  ['2026-06-10', '19:59', 'afterHours', '2026-06-10', 20 * 60],
  // A Friday night before a holiday on Monday.
  ['2026-09-04', '20:00', 'closed', '2026-09-08', 4 * 60],
  // The day after Thanksgiving ends early.
  ['2026-11-27', '13:00', 'afterHours', '2026-11-27', 17 * 60],
])('%s %s in New York', (date, time, phase, untilDate, untilMinute) => {
  // `toMatchObject` ignores the `borders`, which aren't tested here.
  expect(readTradingDay(new Date(etToInstant(date, time) ?? Number.NaN))).toMatchObject({
    phase,
    until: { date: untilDate, minute: untilMinute },
  });
});
