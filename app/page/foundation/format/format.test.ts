import { describe, expect, it } from 'vitest';
import {
  formatBarLength,
  formatCompactUsd,
  formatCount,
  formatFixed,
  formatInteger,
  formatMoney,
  formatPercent,
  formatSignedFixed,
  formatSignedPercent,
  roundHalfAwayFromZero,
} from './index';

describe('rounding', () => {
  it('rounds decimal digits half away from zero, and never returns negative zero', () => {
    const cases: [value: number, decimals: number, expected: number][] = [
      [1.005, 2, 1.01],
      [-1.005, 2, -1.01],
      [8.345, 2, 8.35],
      [-0.004, 2, 0],
      [0.1 + 0.2, 2, 0.3],
      [1e-7, 2, 0],
      [1234567.891, 0, 1234568],
      [0.00012345, 6, 0.000123],
    ];
    for (const [value, decimals, expected] of cases) {
      expect(roundHalfAwayFromZero(value, decimals), String(value)).toBe(expected);
    }
  });

  it('rounds every half cent up to 100 dollars correctly', () => {
    for (let cents = 0; cents < 10_000; cents++) {
      const price = Number(`${Math.floor(cents / 100)}.${String(cents % 100).padStart(2, '0')}5`);
      expect(roundHalfAwayFromZero(price)).toBe((cents + 1) / 100);
    }
  });
});

describe('formatted figures', () => {
  it.each([
    [formatMoney(-1234.567), '-$1,234.57'],
    [formatMoney(1234.5), '$1,234.50'],
    [formatMoney(12.5, true), '+$12.50'],
    [formatMoney(-12.5, true), '-$12.50'],
    [formatMoney(-0.004), '$0.00'],
    [formatMoney(-0.004, true), '$0.00'],
    [formatMoney(-12.5, true, 0), '-$13'],
    [formatMoney(Number.NaN), '—'],
    [formatMoney(-12.5, true, 2, 'CAD'), '-CA$12.50'],
    [formatMoney(1234.5, true, 2, 'ILS'), '+₪1,234.50'],
    [formatMoney(12.5, false, 2, 'CHF'), 'CHF\u00a012.50'],
    [formatMoney(12.5, false, 2, 'BASE'), 'BASE\u00a012.50'],
    [formatCount(1, 'fill'), '1 fill'],
    [formatCount(1200, 'fill'), '1,200 fills'],
    [formatCount(null, 'fill'), '0 fills'],
    [formatCompactUsd(1250), '$1.3k'],
    [formatCompactUsd(-2_500_000), '-$2.5M'],
    [formatCompactUsd(950.4), '$950'],
    [formatCompactUsd(-0.2), '$0'],
    [formatSignedFixed(-0.004), '0.00'],
    [formatSignedFixed(-0.006), '-0.01'],
    [formatSignedFixed(1234.5), '+1,234.50'],
    [formatPercent(66.666), '66.7%'],
    [formatPercent(undefined), '—'],
    [formatSignedPercent(-12.345), '-12.35%'],
    [formatSignedPercent(null), '—'],
    [formatInteger(12345.5), '12,346'],
    [formatFixed(1500.5), '1,500.50'],
  ])('%s', (text, expected) => {
    expect(text).toBe(expected);
  });
});

it('writes bar sizes in words, and leaves what it can’t read', () => {
  const write = (barSize: string) => [
    formatBarLength(barSize, 'en'),
    formatBarLength(barSize, 'he'),
  ];
  expect(write('15 mins')).toEqual(['15 minutes', '15 דקות']);
  expect(write('4 hours')).toEqual(['4 hours', '4 שעות']);
  expect(write('opening range')).toEqual(['opening range', 'opening range']);
});
