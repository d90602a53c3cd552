/*
 * Checks the pure helpers of the stock analysis page: volume and price texts, label translation,
 * and the cache in local storage. The cache entries are written to storage directly, so reading is
 * tested apart from saving.
 */
import { afterEach, expect, it } from 'vitest';
import { createTranslate } from '../i18n/translate';
import {
  formatAnalysisPrice,
  formatCompactVolume,
  readStockAnalysisCache,
  stockAnalysisCacheKey,
  translateAnalysisLabel,
} from './index';

afterEach(() => localStorage.clear());

// 999 stays below the smallest unit, and 1e9 shows that a unit already applies at its exact limit.
it.each([
  [999, '999'],
  [1500, '1.5K'],
  [2_345_678, '2.35M'],
  [1e9, '1.00B'],
])('formats a volume of %s as %s', (volume, text) => {
  expect(formatCompactVolume(volume)).toBe(text);
});

it.each([
  [100, '100.00'],
  [99.99999, '100'],
  [-1234.5, '-1234.50'],
  [12.5, '12.5'],
  [0.123456, '0.1235'],
  [Number.NaN, '--'],
  [null, '--'],
])('formats a price of %s as %s', (price, text) => {
  expect(formatAnalysisPrice(price)).toBe(text);
});

it('translates known labels, and returns unknown ones', () => {
  const t = createTranslate('en');
  expect(translateAnalysisLabel(' Prev_Close ', 'levelKind', t)).toBe('Prev Close');
  expect(translateAnalysisLabel('Fibonacci', 'levelKind', t)).toBe('Fibonacci');
  expect(translateAnalysisLabel('', 'bias', t)).toBe('');
});

it('reads a cached analysis by its key, and ignores invalid entries', () => {
  const signature = '{"selectedSymbol":"AAPL"}';
  const key = stockAnalysisCacheKey(' aapl ', 'codex', 'en', 'abc');
  // The symbol is trimmed and put in capitals, and the signature `abc` enters the key in a
  // shortened form.
  expect(key).toBe('stock_analyze_cache_v1:AAPL:codex:en:375fut');
  // Symbol, agent and language match the first key here, so the signature alone must make the
  // difference.
  expect(stockAnalysisCacheKey('AAPL', 'codex', 'en', signature)).not.toBe(key);

  const entry = { analysis: { symbol: 'AAPL' }, generatedAt: '2026-06-10T15:00:00Z', cachedAt: 1 };
  localStorage.setItem(key, JSON.stringify(entry));
  expect(readStockAnalysisCache(key)).toEqual(entry);
  // Each fault replaces one field of an entry that was just read successfully, so a null result
  // can be traced to that field.
  for (const fault of [{ cachedAt: '1' }, { analysis: null }, { generatedAt: '' }]) {
    localStorage.setItem(key, JSON.stringify({ ...entry, ...fault }));
    expect(readStockAnalysisCache(key)).toBeNull();
  }
});
