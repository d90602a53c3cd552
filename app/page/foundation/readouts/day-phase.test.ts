/*
 * Checks the phase on both sides of session borders, on a holiday and on a day with an early
 * close.
 */
import { expect, it } from 'vitest';
import { etToInstant } from '../../../shared/market-time';
import { readDayPhase } from './day-phase';

it.each([
  ['2026-06-10', '03:59', 'closed'],
  ['2026-06-10', '04:00', 'premarket'],
  ['2026-06-10', '15:59', 'regular'],
  ['2026-06-10', '19:59', 'afterHours'],
  ['2026-09-04', '20:00', 'closed'],
  // Labor Day.
  ['2026-09-07', '12:00', 'closed'],
  // The day after Thanksgiving closes early.
  ['2026-11-27', '13:00', 'afterHours'],
  ['2026-11-27', '17:00', 'closed'],
])('on %s at %s in New York the market phase is %s', (date, time, phase) => {
  // Without a valid instant, NaN gives an invalid date instead of a real but wrong moment.
  expect(readDayPhase(new Date(etToInstant(date, time) ?? Number.NaN))).toBe(phase);
});
