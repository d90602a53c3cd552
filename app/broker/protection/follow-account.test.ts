import { expect, test } from 'vitest';
import type { BrokerOrder, BrokerPosition } from '../../shared/broker-records';
import { makeOrder, market, stop, target } from '../../shared/exit-plans/fixtures/orders';
import { followAccount } from './follow-account';
import { listMissing } from './missing-exits';
import { startAccount, type LostExit, type ProtectedAccount } from './records';

const account = { broker: 'ib', tradingMode: 'paper' } as const;
const evening = Date.parse('2026-03-02T15:00:00Z');
const morning = Date.parse('2026-03-03T15:00:00Z');

const read = (position: number, averageCost: number, openOrders: BrokerOrder[]) => ({
  positions: [{ symbol: 'ETH-USD', position, averageCost } as BrokerPosition],
  openOrders,
  executions: [],
});

test('names the triggers of the stop-losses that are gone', () => {
  const lose = (quantity: number, fields: Partial<BrokerOrder>) => {
    const order = makeOrder('stop', { ...stop, ...fields });
    return { role: 'stop-loss', cause: 'day', reason: null, quantity, order } as const;
  };
  const lost = [lose(100, {}), lose(50, { auxPrice: 90 }), lose(20, { orderType: 'TRAIL' })];
  const nothing = { positions: [], openOrders: [], executions: [] };
  const earlierStops = [
    { quantity: 100, stopPrice: 95 },
    { quantity: 50, stopPrice: 90 },
  ];
  const missing = listMissing({ account, ...nothing, lost }, nothing, evening);
  expect(missing).toMatchObject([{ quantity: 170, earlierStops }]);
});

test('names all coins with a useless stop-loss beside others that are being sold, at any hour', () => {
  const night = Date.parse('2026-03-02T12:00:00Z');
  const sale = { ...market, remaining: 5 };
  const displaced = { ...stop, orderId: 'displaced', parentId: null, remaining: 5 };
  const given = { role: 'stop-loss', cause: 'exit', reason: null, quantity: 5 } as const;
  const lost = [{ ...given, order: displaced, displacedAt: evening }];
  const passed = { ...stop, parentId: null, remaining: 27, isJumpedOver: true };
  const reading = read(32, 100, [passed, sale]);
  expect(listMissing({ account, ...reading, lost }, reading, night)).toMatchObject([
    { cause: 'gap', quantity: 27 },
  ]);
});

const alone = { ...stop, parentId: null };
const farther = { ...alone, orderId: 'farther', auxPrice: 90 };

test.each([
  ['the farther one, once the nearer is set again', [alone, farther], [alone], 90],
  ['the nearer one, once the farther is set again', [alone, farther], [farther], 95],
  [
    'that of the held shares, beside an entry that never filled',
    [
      alone,
      { ...farther, parentId: 'entry' },
      makeOrder('entry', { action: 'BUY', parentId: null }),
    ],
    [],
    95,
  ],
])('of two lost stop-losses, names %s', (_, before, setAgain, stopPrice) => {
  const held = setAgain.length > 0 ? 12 : 6;
  const readings = [before, [], setAgain.map((order) => ({ ...order, orderId: 'new' }))];
  const known = readings.reduce<ProtectedAccount>(
    (last, openOrders) => followAccount(last, read(held, 100, openOrders), evening),
    startAccount(account),
  );
  const earlierStops = [{ quantity: 6, stopPrice }];
  expect(listMissing(known, read(held, 100, readings[2]!), evening)).toMatchObject([
    { earlierStops },
  ]);
});

test('of two stop-losses of which one has filled, the farther one is missing', () => {
  const before = followAccount(startAccount(account), read(12, 100, [farther, alone]), evening);
  const reading = read(6, 100, []);
  expect(listMissing(followAccount(before, reading, evening), reading, evening)).toMatchObject([
    { earlierStops: [{ quantity: 6, stopPrice: 90 }] },
  ]);
});

test('a stop-loss is missing also beside a new limit order with the same reference', () => {
  const [limit, gone] = [target, stop].map((order) => ({ ...order, parentId: null }));
  const before = followAccount(startAccount(account), read(6, 100, [gone!]), evening);
  const { lost } = followAccount(before, read(6, 100, [limit!]), evening);
  expect(lost).toMatchObject([{ role: 'stop-loss', quantity: 6 }]);
});

test('a refused stop-loss is missing for no more than its entry has bought so far', () => {
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 2, remaining: 4 });
  const refusal = { orderId: 'stop', entryId: 'entry', role: 'stop-loss', quantity: 6 } as const;
  const refusedOrders = [{ ...refusal, symbol: 'ETH-USD', action: 'SELL', reason: null }] as never;
  // The user holds the others without one.
  const reading = { ...read(12, 100, [entry]), refusedOrders };
  const { lost } = followAccount(startAccount(account), reading, evening);
  expect(lost).toMatchObject([{ quantity: 2 }]);
});

test('a split changes the triggers of the stop-losses that are gone', () => {
  const order = { ...stop, parentId: null, tif: 'DAY', remaining: 100, totalQuantity: 100 };
  const before = followAccount(startAccount(account), read(200, 90, [order]), evening);
  const reading = read(600, 30, []);
  expect(listMissing(followAccount(before, reading, morning), reading, morning)).toMatchObject([
    { earlierStops: [{ quantity: 300, stopPrice: 31.67 }] },
  ]);
});

test.each([
  ['still lacking once that is refused', 12, 4],
  ['lacking no more once that has filled', 8, 0],
])('a take-profit that was reduced for a market order is %s', (_, left, quantity) => {
  const alone = { ...target, parentId: null };
  const [reduced, sale] = [
    { ...alone, remaining: 2 },
    { ...market, remaining: 4 },
  ];
  const displaced = { role: 'take-profit', cause: 'exit', order: alone, reason: null } as const;
  const start: ProtectedAccount = {
    ...startAccount(account),
    // Six have none.
    ...read(12, 90, [alone]),
    lost: [{ ...displaced, quantity: 0, displacedAt: evening }],
  };
  const readings = [
    read(12, 90, [reduced]),
    read(12, 90, [reduced, sale]),
    read(left, 90, [reduced]),
  ];
  const { lost } = readings.reduce(
    (known, reading) => followAccount(known, reading, evening),
    start,
  );
  expect(lost).toMatchObject([{ quantity }]);
});

test('what gave way is lacking, not the exit of a pair that has filled meanwhile', () => {
  const pair = [target, stop].map((order) => ({ ...order, remaining: 2 }));
  const displaced = { ...alone, orderId: 'displaced', remaining: 4 };
  const given = { role: 'stop-loss', cause: 'exit', reason: null, quantity: 4 } as const;
  const lost = [{ ...given, order: displaced, displacedAt: evening }];
  const known = { ...startAccount(account), ...read(6, 100, pair), lost };
  expect(followAccount(known, read(4, 100, []), evening).lost).toMatchObject([
    { order: { orderId: 'displaced' }, quantity: 4 },
  ]);
});

const jumpedOver = { ...farther, orderId: 'jumped over', auxPrice: 110, isJumpedOver: true };
const byHand = { displacedAt: evening, isByHand: true };
test.each<[string, [BrokerOrder, Partial<LostExit>][], BrokerOrder[], number, string[]]>([
  [
    'not for shares that were sold on the phone before',
    [
      [farther, { abandonedAt: evening, isSold: true }],
      [alone, byHand],
    ],
    [],
    6,
    ['stop 6'],
  ],
  [
    'before one that the price has jumped over',
    [
      [jumpedOver, byHand],
      [alone, byHand],
    ],
    [],
    6,
    ['stop 6'],
  ],
  [
    'for all that is left, if six shares had none',
    [
      [farther, byHand],
      [alone, byHand],
    ],
    [{ ...farther, remaining: 2 }],
    10,
    ['farther 4', 'stop 4'],
  ],
])('after a sale that ends in part, a stop-loss is lacking %s', (...row) => {
  const [, exits, resting, left, lacking] = row;
  const lost = exits.map(([order, fields]): LostExit => {
    return { role: 'stop-loss', cause: 'exit', reason: null, quantity: 0, order, ...fields };
  });
  const openOrders = lost.flatMap(({ order, displacedAt }) => (displacedAt ? [order] : []));
  const held = 6 * (openOrders.length + resting.length);
  const start = { ...startAccount(account), ...read(held, 100, openOrders as BrokerOrder[]), lost };
  const gone = followAccount(start, read(held, 100, resting), evening);
  const known = followAccount(gone, read(left, 100, resting), evening);
  const describe = ({ order, quantity }: LostExit) =>
    quantity > 0 ? `${order.orderId} ${quantity}` : [];
  expect(known.lost.flatMap(describe)).toEqual(lacking);
});
