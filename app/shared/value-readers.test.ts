/*
 * Pins down how the shared readers treat untyped input, mainly where blank, zero, missing and
 * malformed values must give different results. The symbol and run-scope normalizers are covered
 * too. Several tests map a reader over a list and compare the whole result, so an expected value
 * belongs to the input at the same position.
 */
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

// Number() alone would turn '0x10' into 16, '' into 0 and [5] into 5, so these rows depend on the
// checks made before the conversion. A single space passes those checks and becomes 0.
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
])('toFiniteNumberOrNull(%j) returns %j', (value, expected) => {
  expect(toFiniteNumberOrNull(value)).toBe(expected);
});

test('toAmountOrNull returns null for booleans and blank strings', () => {
  // The blank ' ' gives 0 in toFiniteNumberOrNull but null here, while a real 0 must stay 0.
  const values = [true, ' ', '', null, ' 5 ', 0];
  expect(values.map(toAmountOrNull)).toEqual([null, null, null, null, 5, 0]);
});

test('firstPresent returns the value of the first existing key, even if empty', () => {
  expect(firstPresent({ open: '', o: 10 }, ['open', 'o'])).toBe('');
  // Null counts as missing, so the search goes on to "o", whose 0 is a value.
  expect(firstPresent({ open: null, o: 0 }, ['open', 'o'])).toBe(0);
  expect(firstPresent({}, ['open', 'o'])).toBeNull();
});

test('parses boolean flags and boolean settings', () => {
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
  // The arrow function is needed: map would otherwise pass the index as the fallback.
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

test('safeIsoDate returns ISO 8601 UTC, or null for an invalid time', () => {
  expect(safeIsoDate('2024-01-02T09:30:00-05:00')).toBe('2024-01-02T14:30:00.000Z');
  expect(safeIsoDate(1_700_000_000_000)).toBe('2023-11-14T22:13:20.000Z');
  // Without the early check for null, new Date(null) would give 1970 instead of null.
  expect([null, '', 'soon', new Date(NaN)].map(safeIsoDate)).toEqual([null, null, null, null]);
  // Stored records may contain any JSON value.
  expect(safeIsoDate({} as Date)).toBeNull();
});

test('normalizeSymbol removes invalid characters and rejects unsupported symbols', () => {
  expect([' btc-usd\n', 'brk b', '$aapl', null].map(normalizeSymbol)).toEqual([
    'BTC-USD',
    'BRKB',
    'AAPL',
    '',
  ]);
  // Without "=F", CL=F would be the ticker of Cleveland-Cliffs.
  expect(['CL=F', '^VIX', 'AA\0PL', 'A\nB'].map(normalizeSymbol)).toEqual(['', '', '', '']);
  // Duplicates are found after normalizing, and the first appearance sets the order.
  expect(normalizeSymbolList([' msft', 'AAPL', '', 'MSFT', null, 'aapl '])).toEqual([
    'MSFT',
    'AAPL',
  ]);
  expect(normalizeSymbolList('AAPL')).toEqual([]);
  // A hyphen alone doesn't make a pair: BRK-B is a share class.
  expect(['BTC-USD', ' eth-usdt', 'BRK-B', 'BTCUSD'].map(isCryptoPair)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('a strategy without a scope runs on its own symbols if it has any, else on the selected one', () => {
  expect(normalizeRunScope('watchlist', ['AAPL'])).toBe('watchlist');
  expect(normalizeRunScope('everywhere', ['AAPL'])).toBe('symbols');
  // A list with only blank symbols counts as having none.
  expect(normalizeRunScope(undefined, [' '])).toBe('current');
  expect(normalizeRunScope(undefined, undefined)).toBe('current');
});
