/*
 * Checks which timestamps parseBrokerTime reads as absolute, which as local time and which as
 * invalid.
 */
import { expect, it } from 'vitest';
import { parseBrokerTime } from './broker-time';

/**
 * Built from local parts, month 4 being May, so the cases hold in any time zone.
 */
const local = new Date(2024, 4, 3, 9, 35, 12).getTime();

it.each([
  ['2024-05-03T13:35:12Z', Date.parse('2024-05-03T13:35:12Z')],
  ['2024-05-03 13:35:12+02:00', Date.parse('2024-05-03T11:35:12Z')],
  ['2024-05-03 09:35:12', local],
  ['20240503 09:35:12', local],
  ['20240503-09:35:12.250', local],
  ['2024-05-03 09:35:12 US/Eastern', local],
  ['soon', null],
  [' ', null],
  [null, null],
])('parses %s', (text, time) => {
  expect(parseBrokerTime(text)).toBe(time);
});
