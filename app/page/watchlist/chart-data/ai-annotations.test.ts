/*
 * Checks how an analysis becomes chart annotations: their order, the merging of close prices, the
 * limit and the labels. The helpers build inputs with neutral defaults, so each test names only
 * the fields it depends on.
 */
import { expect, it, test } from 'vitest';
import type { StockAnalysisAnnotation, StockAnalysisLevel } from '../../../shared/stock-analysis';
import { toChartAnnotations } from './ai-annotations';

const annotation = (fields: Partial<StockAnalysisAnnotation>): StockAnalysisAnnotation => ({
  kind: 'level',
  price: null,
  priceLow: null,
  priceHigh: null,
  label: '',
  color: null,
  ...fields,
});

const level = (kind: StockAnalysisLevel['kind'], price: number): StockAnalysisLevel => ({
  kind,
  price,
  label: '',
  strength: 'medium',
});

const draw = (annotations: StockAnalysisAnnotation[], keyLevels: StockAnalysisLevel[] = []) =>
  toChartAnnotations({ annotations, keyLevels });

it('converts zones and lines, then the levels apart from them, the important ones first', () => {
  const zone = annotation({ kind: 'support_zone', priceLow: 412, priceHigh: 410 });
  const drawn = draw(
    [zone, annotation({ kind: 'target', price: 430, color: '#123456' })],
    [
      level('prev_close', 405),
      level('support', 409.7),
      level('resistance', 420),
      level('stop', 420.3),
      level('entry', 415),
    ],
  );
  // Two levels are missing. Support at 409.7 lies within the zone's margin, which reaches down to
  // 410 - 0.41 = 409.59. Resistance at 420 is 0.3 from the stop, within 0.42, and the stop ranks
  // first.
  expect(drawn.map(({ label, color }) => [label, color])).toEqual([
    ['Support Zone', 'var(--color-gain)'],
    ['Target', '#123456'],
    ['Entry', 'var(--color-warn)'],
    ['Stop', 'var(--color-loss)'],
    ['Prev Close', 'var(--color-gain)'],
  ]);
  expect(drawn[0]).toMatchObject({ kind: 'zone', priceLow: 410, priceHigh: 412 });
  expect(new Set(drawn.map(({ id }) => id)).size).toBe(5);
});

test.each([
  [100, 100.05, 1],
  [10, 10.05, 2],
])('a line at %d and a level at %d become %d annotations', (line, price, count) => {
  const drawn = draw([annotation({ price: line })], [level('support', price)]);
  expect(drawn).toHaveLength(count);
});

it('limits the annotations to eight, and converts a zone with one price to a line', () => {
  const lines = Array.from({ length: 7 }, (_, index) => annotation({ price: 100 + index }));
  const half = annotation({ kind: 'support_zone', priceLow: 90, price: 91 });
  // The annotation without a price is dropped, which leaves eight; the entry level would be the
  // ninth and is cut.
  const drawn = draw([half, ...lines, annotation({})], [level('entry', 50)]);
  expect(drawn).toHaveLength(8);
  expect(drawn[0]).toMatchObject({ kind: 'horizontal', price: 91, label: 'Level' });
});

// Only a number within 5% of the price is removed, so "EMA 20" stays at 412.5. In "R2" no space
// precedes the digit, so it doesn't match.
test.each([
  ['Support  412.50 - $415.00', 412.5, 'Support'],
  ['Stop @ 5', 5, 'Stop'],
  ['Entry @ $101.2', 101.2, 'Entry'],
  ['$412.50', 412.5, 'Level'],
  ['', 412.5, 'Level'],
  ['Pivot R2', 412.5, 'Pivot R2'],
  ['EMA 20', 412.5, 'EMA 20'],
])('shortens label %j at price %d to %j', (label, price, text) => {
  expect(draw([annotation({ label, price })])[0]!.label).toBe(text);
});
