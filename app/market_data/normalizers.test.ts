import { expect, test } from 'vitest';
import { normalizeBar, normalizeTick } from './normalizers';

const prices = { o: 1, h: 2, l: 0.5, c: 1.5 };

test('reads bars with short or long field names, and times in seconds or milliseconds', () => {
  const bar = { date: '2023-11-14T22:13:20.000Z', open: 1, high: 2, low: 0.5, close: 1.5 };
  for (const t of [1_700_000_000, 1_700_000_000_000]) {
    expect(normalizeBar({ t, ...prices })).toEqual({ ...bar, volume: 0 });
  }
  expect(normalizeBar({ ...bar, volume: '12', anything: 'else' })).toEqual({ ...bar, volume: 12 });
  expect(normalizeBar({ t: 1e11, ...prices })?.date).toBe('5138-11-16T09:46:40.000Z');
});

test.each([
  ['no time', { ...prices }],
  ['an invalid time', { date: 'soon', ...prices }],
  ['a time of another type', { date: [2024], ...prices }],
  ['a missing low', { t: 1, ...prices, l: null }],
  ['an empty open, although an alias holds one', { t: 1, ...prices, open: '' }],
  ['no fields', null],
])('returns null for a bar with %s', (_fault, raw) => {
  expect(normalizeBar(raw)).toBeNull();
});

test.each([
  [{ change: 2 }, 48],
  [{ change: 60, changePercent: 25 }, undefined],
  [{ changePercent: -100 }, undefined],
  [{ prevClose: 0, changePercent: 25 }, 40],
  [{ prev_close: 49, change: 2 }, 49],
])('the previous close of a bar at 50 with %j is %j', (figures, expected) => {
  const bar = normalizeBar({ t: 1, o: 50, h: 50, l: 50, c: 50, ...figures });
  expect(bar?.prevClose).toBe(expected);
});

test('omits empty and invalid quote fields', () => {
  const raw = { t: 1, ...prices, bid: 0, ask: -1, marketHours: '', change: 'x', cp: -100 };
  expect(Object.keys(normalizeBar(raw) ?? {}).slice(6)).toEqual(['changePercent']);
  expect(normalizeBar({ t: 1, ...prices, market_hours: 0 })).toHaveProperty('marketHours', 0);
});

test('a tick needs only a time and a price', () => {
  const date = '2024-01-02T14:30:00.000Z';
  const flat = { open: 10, high: 10, low: 10, close: 10, volume: 0, last_price: 10 };
  expect(normalizeTick({ date, price: 10 })).toEqual({ date, ...flat, prevClose: null });
  expect(normalizeTick({ date, price: 10, change: 1, high: 11, bp: 9.9 })).toEqual({
    date,
    ...flat,
    high: 11,
    prevClose: 9,
    change: 1,
    bid: 9.9,
  });
  expect(normalizeTick({ date, bid: 9.9 })).toBeNull();
  expect(normalizeTick({ price: 10 })).toBeNull();
});
