import { expect, it } from 'vitest';
import type { DetailedTrade } from '../../../shared/trading-performance';
import { groupFills, timesOf } from './group-fills';

type Fill = [side: 'BUY' | 'SELL', second: number, size?: number, price?: number];

const start = Date.parse('2026-03-02T15:00:00Z');

function trades(...fills: Fill[]): DetailedTrade[] {
  return fills.map(
    ([side, second, absQuantity = 100, price = 10], index) =>
      ({
        tradeId: `${index}`,
        symbol: 'AAPL',
        side,
        absQuantity,
        price,
        netPnl: 1,
        dateTime: `2026-03-02 10:00:${second}`,
        timestamp: start + second * 1000,
      }) as DetailedTrade,
  );
}

it('merges fills less than 5 seconds apart into one execution, however long it takes', () => {
  expect(groupFills(trades(['BUY', 8], ['BUY', 0], ['BUY', 4]))).toMatchObject([
    {
      tradeId: '1,2,0',
      symbol: 'AAPL',
      side: 'BUY',
      absQuantity: 300,
      price: 10,
      netPnl: 3,
      fillCount: 3,
      dateTime: '2026-03-02 10:00:8',
      firstTimestamp: start,
      lastTimestamp: start + 8000,
    },
  ]);
});

it.each<[string, Fill[], { absQuantity: number; price: number }[]]>([
  [
    'averages the price weighted by size',
    [
      ['BUY', 0, 100, 10],
      ['BUY', 1, 300, 10.4],
    ],
    [{ absQuantity: 400, price: 10.3 }],
  ],
  [
    'separates buys with a sell between them',
    [
      ['BUY', 0],
      ['SELL', 2],
      ['BUY', 3],
    ],
    Array(3).fill({ absQuantity: 100, price: 10 }),
  ],
  [
    'separates fills more than 5 seconds apart',
    [
      ['BUY', 0],
      ['BUY', 5.001],
    ],
    Array(2).fill({ absQuantity: 100, price: 10 }),
  ],
])('%s', (_name, fills, expected) => {
  expect(groupFills(trades(...fills))).toMatchObject(expected);
});

it('measures the gap from the last fill of an order with several fills', () => {
  const [order, next] = trades(['SELL', 9], ['SELL', 13]);
  Object.assign(order!, { fillCount: 4, firstTimestamp: start, lastTimestamp: start + 9000 });
  const [joined, ...others] = groupFills([order!, next!]);
  expect(others).toEqual([]);
  expect(joined).toMatchObject({ fillCount: 5 });
  expect(timesOf(joined!)).toEqual([start, start + 13_000]);
});

it('doesn’t merge trades without a timestamp', () => {
  const [one, other, timed] = trades(['BUY', 0], ['BUY', 0], ['BUY', 1]);
  Object.assign(one!, { timestamp: null });
  Object.assign(other!, { timestamp: null });
  expect(groupFills([timed!, one!, other!]).map(({ tradeId }) => tradeId)).toEqual(['0', '1', '2']);
});
