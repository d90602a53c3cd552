import { expect, test } from 'vitest';
import {
  etDateOf,
  etMinutesOfDay,
  etSecondsOfDay,
  etTimeOf,
  etToInstant,
  formatEtTimestamp,
  parseClock,
} from './market-time';

test('matches the time-zone database for every half hour of ten years', () => {
  const expected = new Intl.DateTimeFormat('sv-SE', {
    timeZone: 'America/New_York',
    dateStyle: 'short',
    timeStyle: 'medium',
  });
  const wrong: string[] = [];
  const end = Date.parse('2028-01-01T00:00:00Z');
  for (let instant = Date.parse('2018-01-01T00:00:00Z'); instant < end; instant += 1_800_000) {
    const text = formatEtTimestamp(instant);
    if (text !== `${expected.format(instant)} ET`) wrong.push(`${instant}: ${text}`);
  }
  expect(wrong).toEqual([]);
});

test('all functions accept ISO strings, milliseconds and dates, and return null for invalid times', () => {
  const text = '2025-07-15T04:00:05.999Z';
  for (const instant of [text, Date.parse(text), new Date(text)]) {
    expect(formatEtTimestamp(instant)).toBe('2025-07-15 00:00:05 ET');
    expect(etDateOf(instant)).toBe('2025-07-15');
    expect(etTimeOf(instant)).toBe('00:00:05');
    expect(etSecondsOfDay(instant)).toBe(5);
    expect(etMinutesOfDay(instant)).toBe(0);
  }
  expect(etMinutesOfDay(-1)).toBe(19 * 60 - 1);
  for (const nothing of [null, undefined, '', 'soon', NaN, new Date(NaN)]) {
    expect(formatEtTimestamp(nothing)).toBeNull();
    expect(etMinutesOfDay(nothing)).toBeNull();
  }
});

test.each([
  ['2025-01-15', '09:30', '2025-01-15T14:30:00.000Z'],
  ['2025-07-15', '9:30:15', '2025-07-15T13:30:15.000Z'],
  ['2025-07-15', undefined, '2025-07-15T04:00:00.000Z'],
  // Daylight saving time starts at 02:00 on March 10 and ends at 02:00 on November 3.
  ['2024-03-10', '01:59:59', '2024-03-10T06:59:59.000Z'],
  ['2024-03-10', '02:30', '2024-03-10T07:30:00.000Z'],
  ['2024-03-10', '03:00', '2024-03-10T07:00:00.000Z'],
  ['2024-11-03', '00:59', '2024-11-03T04:59:00.000Z'],
  ['2024-11-03', '01:30', '2024-11-03T05:30:00.000Z'],
  ['2024-11-03', '02:00', '2024-11-03T07:00:00.000Z'],
])('%s %s ET is %s', (date, time, expected) => {
  expect(new Date(etToInstant(date, time) ?? NaN).toISOString()).toBe(expected);
});

test('invalid dates and times return null', () => {
  expect(etToInstant('2025-02-29', '09:30')).toBeNull();
  expect(etToInstant('15.1.2025', '09:30')).toBeNull();
  expect(['24:00', '09:60', '09:30:60', '0930', '', '9'].map(parseClock)).toEqual(
    Array(6).fill(null),
  );
  expect(parseClock('23:59:59')).toBe(86_399);
});
