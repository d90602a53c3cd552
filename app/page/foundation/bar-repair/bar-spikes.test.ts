/*
 * Checks the spike rules with hand-made bars of one day in winter, when Eastern Time is five hours
 * behind UTC: 09:00Z is 04:00 and 13:00Z is 08:00. The bars go through `parseBarForRepair` first,
 * so the baseline and spike tests depend on it too.
 */
import { expect, test } from 'vitest';
import {
  isEarlyPremarketBar,
  isSpikeBar,
  localBarBaseline,
  median,
  parseBarForRepair,
  type BarForRepair,
} from './bar-spikes';

function makeBar(time: string, prices: [number, number, number, number], volume = 0): BarForRepair {
  const [open, high, low, close] = prices;
  const date = `2026-03-02T${time}Z`;
  // The assertion holds for valid times and finite prices; a mistyped time would give null and
  // fail later in the test.
  return parseBarForRepair({ date, open, high, low, close, volume })!;
}

test('the early premarket is the first seven minutes after 04:00 and 08:00 Eastern Time', () => {
  // Each group has the last second before the window, its first, its last, and the first one after
  // it.
  const times = ['08:59:59', '09:00:00', '09:06:59', '09:07:00'];
  times.push('12:59:59', '13:00:00', '13:06:59', '13:07:00');
  const isEarly = times.map((time) => isEarlyPremarketBar({ date: `2026-03-02T${time}Z` }));
  expect(isEarly).toEqual([false, true, true, false, false, true, true, false]);
  expect(isEarlyPremarketBar({ date: 'soon' })).toBe(false);
});

test('the baseline is the median of the last 30 bars, without flat and early premarket ones', () => {
  const fallback = { range: 5, body: 4, volume: 900 };
  // For index 31 the window is bars 1 to 30. That leaves out the extreme first bar, and the 13:00
  // bar is dropped as early premarket.
  const bars = [
    makeBar('12:00:00', [0, 99, 0, 99], 99_999),
    ...Array.from({ length: 27 }, () => makeBar('12:01:00', [10, 10, 10, 10])),
    makeBar('12:58:00', [10, 10.3, 10, 10.2], 100),
    makeBar('12:59:00', [10, 10.5, 10, 10.1], 300),
    makeBar('13:00:00', [10, 90, 10, 90], 99_999),
    makeBar('13:01:00', [10, 10, 10, 10]),
  ];
  const baseline = localBarBaseline(bars, 31, fallback);
  // The flat bars measure 0 and don't count, so two bars remain: ranges 0.3 and 0.5 give 0.4,
  // bodies 0.2 and 0.1 give 0.15, volumes 100 and 300 give 200.
  expect(baseline.range).toBeCloseTo(0.4);
  expect(baseline.body).toBeCloseTo(0.15);
  expect(baseline.volume).toBe(200);
  expect(localBarBaseline(bars, 0, fallback)).toEqual(fallback);
  const calm = { range: 0, body: 0, volume: 0 };
  // Only flat bars and a zero fallback: range and body rise to their floors, while volume has none
  // and stays 0.
  expect(localBarBaseline(bars.slice(1), 5, calm)).toEqual({ range: 0.02, body: 0.01, volume: 0 });
});

// Each row holds the bar, the baseline as range, body and volume, then the previous close and next
// open. In the first, the limit is 2.5 × 0.1 = 0.25; the high is 2 away and the range of 2 exceeds
// 6 × 0.1. Volume counts from 8 × 1000, so 7999 just fails. The flat bar at 8 is below 10 × 0.97 =
// 9.7, but with a next open of 8 the bound drops to 7.76.
test.each<[string, BarForRepair, [number, number, number], [number, number], boolean]>([
  [
    'far from its neighbours and wide',
    makeBar('13:01:00', [10, 12, 10, 10]),
    [0.1, 0.02, 0],
    [10, 10],
    true,
  ],
  ['only wide', makeBar('13:01:00', [9.8, 10.3, 9.7, 10.2]), [0.1, 0.02, 0], [9.8, 10.2], false],
  [
    'far from its neighbours with high volume',
    makeBar('13:01:00', [10.1, 10.1, 10.1, 10.1], 10_000),
    [0.02, 0.01, 1000],
    [10, 10.1],
    true,
  ],
  [
    'only far from its neighbours',
    makeBar('13:01:00', [10.1, 10.1, 10.1, 10.1], 7999),
    [0.02, 0.01, 1000],
    [10, 10.1],
    false,
  ],
  [
    'flat, outside its neighbours’ prices',
    makeBar('09:00:00', [8, 8, 8, 8]),
    [0.1, 0.02, 0],
    [10, 10.1],
    true,
  ],
  ['flat after a lasting move', makeBar('09:00:00', [8, 8, 8, 8]), [0.1, 0.02, 0], [10, 8], false],
  [
    'high volume without a baseline',
    makeBar('13:01:00', [11, 11, 11, 11], 9999),
    [0.2, 0.1, 0],
    [10, 11],
    false,
  ],
])('isSpikeBar: %s', (_, bar, [range, body, volume], [previousClose, nextOpen], isSpike) => {
  expect(isSpikeBar(bar, { range, body, volume }, previousClose, nextOpen)).toBe(isSpike);
});

test('returns null for a bar without a time or a price', () => {
  // A negative volume becomes 0, whereas a bad time or price rejects the whole bar.
  const bar = { date: '2026-03-02T13:01:00Z', open: 1, high: 1, low: 1, close: 1, volume: -5 };
  expect(parseBarForRepair(bar)?.volume).toBe(0);
  expect(parseBarForRepair({ ...bar, date: 'x' })).toBeNull();
  expect(parseBarForRepair({ ...bar, low: NaN })).toBeNull();
  expect(parseBarForRepair(null)).toBeNull();
  // The unsorted 5, 1, 3 shows that the values are sorted first: its middle element is 1, its
  // median 3.
  expect([median([]), median([3, 1]), median([5, 1, 3])]).toEqual([null, 2, 3]);
});
