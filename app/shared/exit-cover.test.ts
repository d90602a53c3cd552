import { expect, test } from 'vitest';
import type { BrokerOrder } from './broker-records';
import { countBare, countShares, coverOf, wholeShares } from './exit-cover';

const order = (orderId: string, fields: Partial<BrokerOrder> = {}) =>
  ({
    orderId,
    symbol: 'BRK.B',
    action: 'SELL',
    orderType: 'LMT',
    status: 'Submitted',
    remaining: 100,
    filled: 0,
    parentId: null,
    ...fields,
  }) as BrokerOrder;
const stop = (parentId: string | null, fields: Partial<BrokerOrder> = {}) =>
  order(`${parentId} stop`, {
    parentId,
    orderType: 'STP LMT',
    auxPrice: 95,
    lmtPrice: 94.95,
    ...fields,
  });
const bracket = [order('target', { parentId: 'a' }), stop('a')];
const entry = (filled: number) => order('a', { action: 'BUY', filled, remaining: 100 - filled });
const sale = order('sale', { orderType: 'MKT', remaining: 30 });

test.each<[string, number, BrokerOrder[], string]>([
  ['a position without orders', 100, [], '100 held, 0 closing, 0 leaving'],
  ['a bracket, which counts once', 100, bracket, '100 held, 100 closing, 0 leaving'],
  ['an unfilled entry', 0, [entry(0), ...bracket], '0 held, 0 closing, 0 leaving'],
  ['a partly filled entry', 40, [entry(40), ...bracket], '40 held, 40 closing, 0 leaving'],
  ['a sale at market', 100, [sale], '100 held, 30 closing, 30 leaving'],
  ['a part of a share', 10.5, [stop(null, { remaining: 10 })], '10 held, 10 closing, 0 leaving'],
  [
    'a stop-loss beside its take-profit, without an entry',
    100,
    [order('b', { role: 'parent' }), stop('b')],
    '100 held, 100 closing, 0 leaving',
  ],
  [
    'a short position',
    -100,
    [stop(null, { action: 'BUY', auxPrice: 105, lmtPrice: 105.05 })],
    '100 held, 100 closing, 0 leaving',
  ],
  [
    'a purchase that waits with exits of its own',
    -100,
    [entry(0), ...bracket],
    '100 held, 0 closing, 0 leaving',
  ],
  [
    'an order in another symbol',
    100,
    [stop(null, { symbol: 'BRK.A' })],
    '100 held, 0 closing, 0 leaving',
  ],
])('counts %s', (_, position, openOrders, expected) => {
  const positions = [{ symbol: 'BRK-B', position }];
  const { held, exits, leaving } = coverOf({ positions, openOrders }, 'BRK.B');
  expect(`${wholeShares(held)} held, ${countShares(exits)} closing, ${leaving} leaving`).toBe(
    expected,
  );
});

test('a bracket’s legs have the same room, beside another bracket’s stop-loss', () => {
  const positions = [{ symbol: 'BRK.B', position: 120 }];
  const openOrders = [...bracket, stop('b', { remaining: 50 })];
  const cover = coverOf({ positions, openOrders }, 'BRK.B');
  expect(cover.exits.map((one) => countBare(one, cover))).toEqual([70, 70, 20]);
});

test('shares of the user and of a strategy that has sold short hide each other', () => {
  const short = order('a', { filled: 30, remaining: 10 });
  const openOrders = [short, stop('a', { action: 'BUY', remaining: 40 })];
  const strategyShares = [{ symbol: 'BRK.B', shares: -30, userShares: 100 }];
  const holdings = { positions: [{ symbol: 'BRK.B', position: 70 }], openOrders, strategyShares };
  expect(coverOf(holdings, 'BRK.B', 'sell')).toMatchObject({ held: 70, owned: 100, exits: [] });
  const exits = [{ remaining: 30 }];
  expect(coverOf(holdings, 'BRK.B', 'buy')).toMatchObject({ held: 0, owned: 30, exits });
});
