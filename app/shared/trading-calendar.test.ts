import { expect, test } from 'vitest';
import { etToInstant } from './market-time';
import {
  isRegularSession,
  isTradingDay,
  marketEarlyClose,
  marketHoliday,
  marketHolidaysForYear,
  sessionPhase,
} from './trading-calendar';

// The dates published by the exchange.
test.each([
  [2021, '01-01 01-18 02-15 04-02 05-31 07-05 09-06 11-25 12-24'],
  [2022, '01-17 02-21 04-15 05-30 06-20 07-04 09-05 11-24 12-26'],
  [2024, '01-01 01-15 02-19 03-29 05-27 06-19 07-04 09-02 11-28 12-25'],
  [2026, '01-01 01-19 02-16 04-03 05-25 06-19 07-03 09-07 11-26 12-25'],
  [2027, '01-01 01-18 02-15 03-26 05-31 06-18 07-05 09-06 11-25 12-24'],
])('lists the market holidays of %i', (year, expected) => {
  const days = Array.from({ length: 366 }, (_, day) =>
    new Date(Date.UTC(year, 0, 1 + day)).toISOString().slice(0, 10),
  );
  const holidays = days.filter((day) => day.startsWith(`${year}`) && marketHoliday(day));
  expect(holidays.map((day) => day.slice(5)).join(' ')).toBe(expected);
});

test('names the holidays, with Juneteenth from 2022 on', () => {
  expect([...marketHolidaysForYear(2025).values()]).toEqual([
    "New Year's Day",
    'Martin Luther King Jr. Day',
    "Washington's Birthday",
    'Good Friday',
    'Memorial Day',
    'Independence Day',
    'Labor Day',
    'Thanksgiving Day',
    'Christmas Day',
    'Juneteenth National Independence Day',
    'National Day of Mourning',
  ]);
  expect(isTradingDay('2025-01-09')).toBe(false);
  expect(isTradingDay('2021-06-18')).toBe(true);
  expect(isTradingDay('2024-06-08')).toBe(false);
  expect(isTradingDay('2021-12-31')).toBe(true);
});

test.each([
  [2023, ['07-03', '11-24']],
  [2024, ['07-03', '11-29', '12-24']],
  [2025, ['07-03', '11-28', '12-24']],
  [2026, ['11-27', '12-24']],
  [2027, ['11-26']],
])('lists the early closes of %i', (year, expected) => {
  const days = Array.from({ length: 365 }, (_, day) =>
    new Date(Date.UTC(year, 0, 1 + day)).toISOString().slice(0, 10),
  );
  expect(days.filter(marketEarlyClose).map((day) => day.slice(5))).toEqual(expected);
});

test('sessionPhase returns the phase of the trading day', () => {
  const phases = ['03:59', '04:00', '09:29', '09:30', '10:29', '10:30', '22:00'].map((time) =>
    sessionPhase(`2025-01-15T${time}:00-05:00`),
  );
  expect(phases).toEqual([
    'intraday',
    'premarket',
    'premarket',
    'open',
    'open',
    'intraday',
    'intraday',
  ]);
  expect(sessionPhase(null)).toBe('intraday');
});

test('the regular session lasts from 09:30 to the close on trading days', () => {
  const cases: [date: string, time: string, isOpen: boolean][] = [
    ['2026-12-23', '09:29', false],
    ['2026-12-23', '09:30', true],
    ['2026-12-23', '15:59', true],
    ['2026-12-23', '16:00', false],
    ['2026-12-24', '12:59', true],
    ['2026-12-24', '13:00', false],
    ['2026-12-25', '11:00', false],
    ['2026-12-26', '11:00', false],
  ];
  for (const [date, time, isOpen] of cases) {
    expect(isRegularSession(etToInstant(date, time)!), `${date} ${time}`).toBe(isOpen);
  }
});
