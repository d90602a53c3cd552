import { expect, test } from 'vitest';
import {
  barSizeToSeconds,
  compareBarSizes,
  normalizeBarSize,
  resolveCanonicalBarSize,
  supportedBarSizes,
} from './bar-sizes';

test.each([
  ['5 S', 5, '5 secs'],
  ['5secs', 5, '5 secs'],
  ['1 M', 60, '1 min'],
  ['1 min bars', 60, '1 min'],
  ['90 s', 90, '1.5 mins'],
  ['100 secs', 100, '1.6666666666666667 mins'],
  ['4.1 mins', 246, '4.1 mins'],
  ['1.5 hours', 5400, '1.5 hours'],
  [' 1 D', 86_400, '1 day'],
  ['1 wk', 604_800, '7 days'],
  ['2.5 secs', 2, '2 secs'],
  ['0 secs', 1, '1 sec'],
  ['1 month', null, '1 month'],
  ['1.2.3 mins', null, '1.2.3 mins'],
  ['-5 secs', null, '-5 secs'],
  ['5', null, '5'],
  ['5 constructor', null, '5 constructor'],
  ['', null, '1 min'],
  [undefined, null, '1 min'],
])('the bar size %j has %j seconds and the canonical spelling %j', (barSize, seconds, text) => {
  expect(barSizeToSeconds(barSize)).toBe(seconds);
  expect(normalizeBarSize(barSize)).toBe(text);
});

test.each([
  ['5m', '5 mins'],
  ['1h', '1 hour'],
  ['30s', '30 secs'],
  ['15-min', '15 mins'],
  ['  1_DAY ', '1 day'],
  ['every 5 minutes', '5 mins'],
  ['1 sec', null],
  ['60 mins', null],
  ['2 days', null],
  ['1 week', null],
  ['1.5 hours', null],
  ['', null],
  [null, null],
])('the strategy bar size for %j is %j', (text, expected) => {
  expect(resolveCanonicalBarSize(text)).toBe(expected);
});

test('bar sizes sort by length, invalid ones last', () => {
  expect(['1 day', 'soon', '5 secs', '1h', '2 mins'].sort(compareBarSizes)).toEqual([
    '5 secs',
    '2 mins',
    '1h',
    '1 day',
    'soon',
  ]);
  expect([...supportedBarSizes].sort(compareBarSizes)).toEqual([...supportedBarSizes].reverse());
});
