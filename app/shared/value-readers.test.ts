import { expect, test } from 'vitest';
import { normalizeRunScope } from './run-scope';
import { isCryptoPair, normalizeSymbol, normalizeSymbolList } from './symbols';
import {
  firstPresent,
  parseBooleanSetting,
  safeIsoDate,
  toAmountOrNull,
  toBooleanFlag,
  toFiniteNumberOrNull,
} from './value-readers';

test.each([
  [' 1.5e3 ', 1500],
  ['-.5', -0.5],
  [' ', 0],
  [0, 0],
  [true, 1],
  ['', null],
  ['0x10', null],
  ['12abc', null],
  ['Infinity', null],
  [NaN, null],
  [null, null],
  [undefined, null],
  [[5], null],
])('%j reads as the number %j', (value, expected) => {
  expect(toFiniteNumberOrNull(value)).toBe(expected);
});

test('flags and blanks are no amounts', () => {
  const values = [true, ' ', '', null, ' 5 ', 0];
  expect(values.map(toAmountOrNull)).toEqual([null, null, null, null, 5, 0]);
});

test('the first key that is there decides, even with a value that says nothing', () => {
  expect(firstPresent({ open: '', o: 10 }, ['open', 'o'])).toBe('');
  expect(firstPresent({ open: null, o: 0 }, ['open', 'o'])).toBe(0);
  expect(firstPresent({}, ['open', 'o'])).toBeNull();
});

test('flags and settings read their words', () => {
  expect(['TRUE ', 'False', '0', 'no', '', 0, 1, null].map(toBooleanFlag)).toEqual([
    true,
    false,
    true,
    true,
    false,
    false,
    true,
    false,
  ]);
  const settings = [' ON', 'enabled', 1, 'off', 'Disabled', 0, 'maybe', '', undefined];
  expect(settings.map((value) => parseBooleanSetting(value, true))).toEqual([
    true,
    true,
    true,
    false,
    false,
    false,
    true,
    true,
    true,
  ]);
  expect(parseBooleanSetting('maybe', false)).toBe(false);
});

test('times are written in one form', () => {
  expect(safeIsoDate('2024-01-02T09:30:00-05:00')).toBe('2024-01-02T14:30:00.000Z');
  expect(safeIsoDate(1_700_000_000_000)).toBe('2023-11-14T22:13:20.000Z');
  expect([null, '', 'soon', new Date(NaN)].map(safeIsoDate)).toEqual([null, null, null, null]);
  // As a stored record may hold it.
  expect(safeIsoDate({} as Date)).toBeNull();
});

test('symbols keep only what a ticker can hold', () => {
  expect([' btc-usd\n', 'brk b', '$aapl', null].map(normalizeSymbol)).toEqual([
    'BTC-USD',
    'BRKB',
    'AAPL',
    '',
  ]);
  // Without the sign, CL=F would be Cleveland-Cliffs.
  expect(['CL=F', '^VIX', 'AA\0PL', 'A\nB'].map(normalizeSymbol)).toEqual(['', '', '', '']);
  expect(normalizeSymbolList([' msft', 'AAPL', '', 'MSFT', null, 'aapl '])).toEqual([
    'MSFT',
    'AAPL',
  ]);
  expect(normalizeSymbolList('AAPL')).toEqual([]);
  expect(['BTC-USD', ' eth-usdt', 'BRK-B', 'BTCUSD'].map(isCryptoPair)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('a strategy without a scope runs on its own symbols, if it has any', () => {
  expect(normalizeRunScope('watchlist', ['AAPL'])).toBe('watchlist');
  expect(normalizeRunScope('everywhere', ['AAPL'])).toBe('symbols');
  expect(normalizeRunScope(undefined, [' '])).toBe('current');
  expect(normalizeRunScope(undefined, undefined)).toBe('current');
});
