import { expect, test } from 'vitest';
import type { MarketBar } from '../shared/market-bars';
import { RealtimeBarAggregator } from './bar-aggregator';

function bar(time: string, close: number, more: Partial<MarketBar> = {}): MarketBar {
  const date = `2024-01-02T${time}.000Z`;
  return { date, open: close, high: close + 1, low: close - 1, close, volume: 10, ...more };
}

test('short bars become one bar, which is final once a later one begins', () => {
  const aggregator = new RealtimeBarAggregator('1 min');
  const first = { ...bar('14:30:00', 20), bid: 10 };
  expect(aggregator.process(bar('14:30:07', 20, { bid: 10 }))).toEqual([
    { bar: first, isFinal: false },
  ]);

  const minute = { ...first, high: 25, close: 24, volume: 20 };
  const second = aggregator.process(bar('14:30:12', 24));
  expect(second).toEqual([{ bar: minute, isFinal: false }]);

  const next = bar('14:31:00', 30);
  expect(aggregator.process(bar('14:31:02', 30))).toEqual([
    { bar: minute, isFinal: true },
    { bar: next, isFinal: false },
  ]);

  const late = { ...next, low: 4, close: 5, volume: 20 };
  expect(aggregator.process(bar('14:29:55', 5))).toEqual([{ bar: late, isFinal: false }]);
  expect(second).toEqual([{ bar: minute, isFinal: false }]);
});

test.each([
  // 18:59 and 19:01 in New York: the day begins at midnight UTC.
  ['1 day', '2024-01-02T23:59:00.000Z', '2024-01-03T00:01:00.000Z'],
  ['4 hours', '2024-01-02T15:59:55.000Z', '2024-01-02T16:00:00.000Z'],
  ['5 secs', '2024-01-02T15:00:00.000Z', '2024-01-02T15:00:05.000Z'],
])('a bar of %s ends between %s and %s', (barSize, before, after) => {
  const aggregator = new RealtimeBarAggregator(barSize);
  aggregator.process(bar('00:00:00', 1, { date: before }));
  const finals = aggregator.process(bar('00:00:00', 2, { date: after })).map((e) => e.isFinal);
  expect(finals).toEqual([true, false]);
});

test('a bar size that is none is refused', () => {
  expect(() => new RealtimeBarAggregator('1 month')).toThrow('Unsupported bar size: 1 month');
});
