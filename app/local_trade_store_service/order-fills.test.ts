import { expect, test } from 'vitest';
import type { TradeRecord } from '../shared/trading-performance';
import { OrderFills } from './order-fills';

const opened = Date.parse('2026-03-02T15:00:00Z');

/** Returns a fill this many seconds after the market's opening. */
function fill(tradeId: string, second: number, more: Partial<TradeRecord> = {}): TradeRecord {
  const timestamp = opened + second * 1000;
  const isoTime = new Date(timestamp).toISOString();
  return {
    tradeId,
    ibOrderId: '7',
    symbol: 'AAPL',
    side: 'BUY',
    tradeDate: '2026-03-02',
    quantity: 100,
    absQuantity: 100,
    price: 10,
    commission: -1,
    realizedPnl: 0,
    dateTime: isoTime.slice(0, 19).replace('T', ' '),
    isoTime,
    timestamp,
    ...more,
  };
}

function merge(...parts: TradeRecord[][]): TradeRecord[] {
  const fills = new OrderFills();
  for (const part of parts) fills.add(part);
  return fills.toTrades();
}

test('merges the fills of an order into one trade, even across batches', () => {
  const half = { quantity: 50, absQuantity: 50, realizedPnl: 2.5 };
  const trades = merge(
    [fill('a', 0), fill('other', 1, { ibOrderId: '8' }), fill('b', 2, { ...half, price: 11 })],
    [fill('c', 3, { ...half, price: 12 })],
  );
  expect(trades).toEqual([
    { ...fill('other', 1, { ibOrderId: '8' }), fillCount: 1 },
    {
      ...fill('c', 3),
      tradeId: 'a,b,c',
      quantity: 200,
      absQuantity: 200,
      totalAbsQuantity: 200,
      price: 10.75,
      commission: -3,
      realizedPnl: 5,
      fillCount: 3,
      firstTimestamp: opened,
      lastTimestamp: opened + 3000,
      firstFillTime: '2026-03-02 15:00:00',
      lastFillTime: '2026-03-02 15:00:03',
    },
  ]);
});

test.each([
  ['with order id 0', { ibOrderId: '0' }, { ibOrderId: '0' }],
  ['without an order id', { ibOrderId: '' }, { ibOrderId: '' }],
  ['of different sides', {}, { side: 'SELL', quantity: -100 }],
  ['of different days', {}, { tradeDate: '2026-03-03' }],
] as [string, Partial<TradeRecord>, Partial<TradeRecord>][])(
  'fills %s are not merged',
  (_, first, second) => {
    expect(merge([fill('a', 0, first), fill('b', 1, second)])).toMatchObject([
      { tradeId: 'a' },
      { tradeId: 'b' },
    ]);
  },
);

test('marks a trade of which any fill is estimated', () => {
  const estimate = fill('b', 1, { isEstimated: true });
  expect(merge([fill('a', 0), estimate, fill('c', 2)])).toMatchObject([{ isEstimated: true }]);
});
