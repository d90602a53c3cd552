import { expect, test } from 'vitest';
import type { MarketBar } from '../shared/market-bars';
import { RealtimeBarAggregator } from './bar-aggregator';

function bar(time: string, close: number, more: Partial<MarketBar> = {}): MarketBar {
  const date = `2024-01-02T${time}.000Z`;
  return { date, open: close, high: close + 1, low: close - 1, close, volume: 10, ...more };
}

test('merges short bars, and emits the result as final when the next bar starts', () => {
  const aggregator = new RealtimeBarAggregator('AAPL', '1 min');
  const first = bar('14:30:00', 20);
  // Another provider may send no change, and that of the first would soon be wrong.
  expect(aggregator.process(bar('14:30:07', 20, { change: -1 }))).toEqual([
    { bar: { ...first, change: -1 }, isFinal: false },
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
  ['1 day', '2024-01-02T20:59:55.000Z', '2024-01-03T14:30:00.000Z'],
  ['1 hour', '2024-01-02T15:29:55.000Z', '2024-01-02T15:30:00.000Z'],
  ['5 secs', '2024-01-02T15:00:00.000Z', '2024-01-02T15:00:05.000Z'],
])('a %s bar ends between %s and %s', (barSize, before, after) => {
  const aggregator = new RealtimeBarAggregator('AAPL', barSize);
  aggregator.process(bar('00:00:00', 1, { date: before }));
  const finals = aggregator.process(bar('00:00:00', 2, { date: after })).map((e) => e.isFinal);
  expect(finals).toEqual([true, false]);
});

test('daily bars ignore trades after the close', () => {
  const aggregator = new RealtimeBarAggregator('AAPL', '1 day');
  expect(aggregator.process(bar('20:59:55', 20))).toHaveLength(1);
  expect(aggregator.process(bar('21:00:00', 30))).toEqual([]);
});

test('rejects an unsupported bar size', () => {
  expect(() => new RealtimeBarAggregator('AAPL', '1 month')).toThrow(
    'Unsupported bar size: 1 month',
  );
});
