import { expect, test } from 'vitest';
import type {
  BrokerExecution,
  BrokerOrder,
  BrokerPosition,
  StrategyShares,
} from '../../shared/broker-records';
import { toBesideReference } from '../../shared/exit-cover';
import { makeOrder, stop, target } from '../../shared/exit-plans/fixtures/orders';
import { followAccount } from './follow-account';
import { findLeftovers } from './leftover-exits';
import { startAccount, type ProtectedAccount } from './records';

const account = { broker: 'ib', tradingMode: 'paper' } as const;
const bracket = [target, stop];
const alone = { parentId: null };
/** Sent to close shares. */
const byHand = { ...alone, orderRef: 'MANUAL-1', role: 'parent' as const };
const ownStop = { ...stop, ...byHand, orderId: 'own stop' };
const sale = makeOrder('sale', byHand);
/** From the broker's own site, or meant to open a position. */
const unknownSale = makeOrder('unknown sale', { ...alone, orderRef: null });
const unknownStop = { ...ownStop, orderId: 'unknown stop', orderRef: null };
const grown = { ...sale, remaining: 9, totalQuantity: 9 };
const grownStop = { ...ownStop, remaining: 12, totalQuantity: 12 };
const reduced = { ...sale, remaining: 4, totalQuantity: 4 };
const purchase = makeOrder('purchase', { ...alone, action: 'BUY' });
const entry = (filled: number) =>
  makeOrder('entry', { ...alone, action: 'BUY', filled, remaining: 6 - filled, totalQuantity: 6 });
const far = { ...ownStop, orderId: 'far', auxPrice: 80, remaining: 3, totalQuantity: 3 };
const ofSignal = bracket.map((order) => ({ ...order, orderRef: 'PYSTRAT-1' }));
const shortStop = { ...stop, action: 'BUY' as const, orderId: 'short stop', parentId: 'sale' };
const short = [{ ...shortStop, orderRef: 'PYSTRAT-2', parentId: 'short' }];
const breakout = { ...unknownStop, action: 'BUY' as const, orderId: 'breakout' };
const farOfSignal = { ...far, role: 'stop-loss' as const, orderRef: 'PYSTRAT-1' };

/** Of the position, a strategy holds `shares`. */
const read = (position: number, openOrders: BrokerOrder[], shares = 0) => ({
  positions: [{ symbol: 'ETH-USD', position } as BrokerPosition],
  openOrders,
  executions: [],
  strategyShares: [{ symbol: 'ETH-USD', shares, userShares: position - shares } as StrategyShares],
});

/** The position at each reading, with the orders; the last one may have others. Then a strategy's part of it. */
test.each<[string, number[], BrokerOrder[], string, BrokerOrder[]?, number[]?]>([
  ['nothing as long as all fits', [6, 6], [ownStop, sale], ''],
  ['the stop-loss once the take-profit beside it has filled', [6, 0], [ownStop], 'own stop to 0'],
  ['both after a sale of a part', [6, 2], [ownStop, sale], 'sale to 2, own stop to 2'],
  ['a bracket whose position is gone', [6, 0], bracket, 'target to 0, stop to 0'],
  ['a bracket whose position was reversed', [6, -4], bracket, 'target to 0, stop to 0'],
  ['the farther of two stop-losses', [9, 6], [ownStop, far], 'far to 0'],
  ['a stop-loss whose shares came after it', [0, 6, 0], [ownStop], 'own stop to 0'],
  ['a sale that has grown with its position', [6, 9, 0], [sale], 'sale to 0', [grown]],
  ['a stop-loss that was enlarged', [6, 12, 0], [ownStop], 'own stop to 0', [grownStop]],
  ['a sale that was reduced while its position ended', [6, 0], [sale], 'sale to 0', [reduced]],
  ['nothing of a purchase that waits', [6, 0], [purchase], ''],
  ['nothing of one with a sale’s reference', [-6, 0], [{ ...purchase, orderRef: 'MANUAL-1' }], ''],
  ['nothing of a second purchase', [6, 12], [purchase], ''],
  ['nothing while the entry fills', [0, 4], [entry(0), ...bracket], '', [entry(4), ...bracket]],
  [
    'what the exits of an entry have too much once its rest is cancelled',
    [4, 4],
    [entry(4), ...bracket],
    'target to 4, stop to 4',
    bracket,
  ],
  ['nothing that other shares hide from its strategy', [6, -6], ofSignal, '', ofSignal, [6, 6]],
  [
    'only what is sold beside a strategy’s short',
    [2, 0],
    [ownStop],
    'own stop to 4',
    [ownStop],
    [-4, -4],
  ],
  ['nothing while a strategy is short beside them', [6, 0], ofSignal, '', ofSignal, [0, -6]],
  [
    'what protected hidden shares, once all are closed',
    [-4, 0],
    [...short, ...bracket],
    'target to 0, stop to 0',
    bracket,
    [-10, 0],
  ],
  ['nothing of a stop that opens', [0, -6, 0], [breakout], 'short stop to 0', [breakout, ...short]],
  ['nothing of an entry with exits of its own', [6, 0], [sale, shortStop], ''],
  ['the user’s exits, not a strategy’s', [9, 3], [farOfSignal, ownStop], 'own stop to 0'],
])('finds %s', (_, positions, orders, expected, lastOrders = orders, shares = []) => {
  const exits = [{ orderRef: 'MANUAL-1', side: 'sell' as const, date: null }];
  const known = positions.reduce<ProtectedAccount>(
    (before, position, index) =>
      followAccount(before, read(position, index ? lastOrders : orders, shares[index]), 0),
    { ...startAccount(account), exits },
  );
  const found = findLeftovers(known)
    .filter(({ isUnclear }) => !isUnclear)
    .map(({ order, quantity }) => `${order.orderId} to ${quantity}`);
  expect(found.join(', ')).toBe(expected);
});

test('a stop-loss that has filled explains why a sale beside a take-profit is too large', () => {
  const orderRef = toBesideReference('MANUAL-1');
  const orders = [...bracket, { ...sale, orderRef, remaining: 12, totalQuantity: 12 }];
  const known = { ...startAccount(account), exits: [{ orderRef, date: null }] };
  const execTime = new Date(0).toISOString();
  const fill = { symbol: 'ETH-USD', action: 'SELL', execTime } as BrokerExecution;
  const before = followAccount(known, read(12, orders), 0);
  const sell = (quantity: number) =>
    followAccount(before, { ...read(6, orders), executions: [{ ...fill, quantity }] }, 0);
  expect(findLeftovers(sell(6))).toMatchObject([{ order: { orderId: 'sale' }, isSold: true }]);
  expect(findLeftovers(sell(5))).toMatchObject([{ isSold: false }]);
});

test('a sale in the second in which a stop-loss was placed explains that it is too large', () => {
  const placedAt = 900;
  const before = followAccount(startAccount(account), read(6, [ownStop]), placedAt);
  const fill = { symbol: 'ETH-USD', action: 'SELL', quantity: 6, orderRef: 'MANUAL-2' };
  const execTime = new Date(0).toISOString();
  const executions = [{ ...fill, execTime } as BrokerExecution];
  const after = followAccount(before, { ...read(0, [ownStop]), executions }, placedAt);
  expect(findLeftovers(after)).toMatchObject([{ isSold: true, isSettled: true }]);
});

test('sales of shares that came later don’t explain that the others are gone', () => {
  const orders = [far, { ...unknownStop, remaining: 12, totalQuantity: 12 }];
  const fill = { symbol: 'ETH-USD', action: 'SELL', orderRef: 'MANUAL-2' };
  const execTime = new Date(0).toISOString();
  // The order from elsewhere stays too large meanwhile.
  const readings = [
    { held: 12, sold: 0 },
    { held: 6, sold: 6 },
    { held: 11, sold: 6 },
    { held: 5, sold: 12 },
    { held: 0, sold: 12 },
  ];
  const known = readings.reduce<ProtectedAccount>((before, { held, sold }) => {
    const executions = [{ ...fill, execTime, quantity: sold } as BrokerExecution];
    return followAccount(before, { ...read(held, orders), executions }, 0);
  }, startAccount(account));
  const found = findLeftovers(known).find(({ order }) => order.orderId === far.orderId);
  expect(found).toMatchObject({ quantity: 0, isSettled: false });
});

/** What each owner has left, and its exits: the user's, or of the strategy with that name. */
type Owners = Record<string, [left: number, ...exits: BrokerOrder[]]>;
const stopAt = (auxPrice: number, remaining = 5) => ({ ...stop, ...alone, auxPrice, remaining });
const pairOf = (remaining: number, stopped = remaining) => [
  { ...target, remaining },
  { ...stop, remaining: stopped },
];
const toFarther = (order: BrokerOrder) => ({
  ...order,
  ...{ orderId: `far ${order.orderId}`, parentId: 'far', auxPrice: order.auxPrice && 90 },
});

test.each<[string, Owners, string]>([
  ['the user reduces the user’s', { user: [0, stopAt(99)], a: [5, stopAt(90)] }, 'user stop to 0'],
  [
    'the user ends both legs of a bracket, beside a strategy’s stop-loss',
    { user: [0, ...pairOf(5)], a: [5, stopAt(90)] },
    'user target to 0, user stop to 0',
  ],
  [
    'the user also does if that had a stop-loss for fewer shares',
    { user: [0, ...pairOf(10, 6)], a: [10, stopAt(90, 10)] },
    'user target to 0, user stop to 0',
  ],
  [
    'a part keeps the bracket with a stop-loss for all its shares',
    { user: [10, ...pairOf(10, 5), ...pairOf(10).map(toFarther)] },
    'user target to 0, user stop to 0',
  ],
  [
    'more than the user had then reduces those of the strategy that lost them',
    { user: [0, stopAt(99)], a: [2, stopAt(99)], b: [5, stopAt(90)] },
    'user stop to 0, a stop to 2',
  ],
  [
    'a strategy keeps another’s while the user is short',
    { user: [-15], a: [10, stopAt(95, 22)], b: [5, stopAt(94)] },
    'a stop to 10',
  ],
  ['a strategy keeps the user’s', { user: [5, stopAt(90)], a: [0, stopAt(99)] }, 'a stop to 0'],
  [
    'a part of a strategy’s shares keeps another’s',
    { a: [22, stopAt(90, 22)], b: [2, stopAt(99)] },
    'b stop to 2',
  ],
  ['shares without exits changes none that others need', { user: [5], a: [0, stopAt(95)] }, ''],
  [
    'some of the user’s shares keeps what a strategy protects of the rest',
    { user: [3], a: [0, stopAt(95)] },
    'a stop to 3',
  ],
])('the sale of %s', (_, owners, expected) => {
  const ofStrategies = Object.entries(owners).filter(([owner]) => owner !== 'user');
  const [userShares = 0] = owners['user'] ?? [];
  const position = Object.values(owners).reduce((sum, [left]) => sum + left, 0);
  const openOrders = Object.entries(owners).flatMap(([owner, [, ...exits]]) =>
    exits.map((order) => ({
      ...order,
      orderId: `${owner} ${order.orderId}`,
      parentId: order.parentId && `${order.parentId} of ${owner}`,
      orderRef: owner === 'user' ? null : `strategy:${owner}:ETH-USD:2026-12-28T15:00:00.000Z-SL`,
    })),
  );
  const found = findLeftovers({
    ...startAccount(account),
    ...read(position, []),
    openOrders,
    strategyShares: ofStrategies.map(([owner, [shares]]) => {
      const own = { strategyId: `strategy:${owner}`, symbol: 'ETH-USD', shares, userShares };
      return own as StrategyShares;
    }),
  });
  const described = found.map(({ order, quantity }) => `${order.orderId} to ${quantity}`);
  expect(new Set(described)).toEqual(new Set(expected.split(', ').filter(Boolean)));
});

/** Each reading with its position. */
test.each<[string, [number, BrokerOrder[]][], string]>([
  [
    'a stop-loss once its shares are gone',
    [6, 0].map((held) => [held, [unknownStop]]),
    'stop to 0',
  ],
  ['one whose shares came later', [0, 6, 0].map((held) => [held, [unknownStop]]), 'stop to 0'],
  ['one that is for more than is held', [[4, [unknownStop]]], 'stop to 4'],
  ['a take-profit', [6, 2].map((held) => [held, [unknownSale]]), 'sale to 2'],
  ['no sale that opens a short position', [0, -6].map((held) => [held, [unknownSale]]), ''],
  ['no sale that was to reverse the position', [4, 0].map((held) => [held, [unknownSale]]), ''],
  [
    'no breakout entry that has filled in part',
    [0, 2].map((filled) => [filled, [{ ...breakout, filled, remaining: 6 - filled }]]),
    '',
  ],
  [
    'no breakout entry beside the exits of shares that were just sold',
    [
      [6, [breakout, ...bracket]],
      [0, [breakout, ...bracket]],
      [0, [breakout]],
    ],
    '',
  ],
])('of orders that may be exits, the user is told of %s', (_, readings, expected) => {
  const known = readings.reduce<ProtectedAccount>(
    (before, [held, orders]) => followAccount(before, read(held, orders), 0),
    startAccount(account),
  );
  const found = findLeftovers(known)
    .filter(({ order }) => !bracket.includes(order))
    .map(({ order, quantity, isUnclear }) => [isUnclear, order.orderId, 'to', quantity].join(' '));
  expect(found.join()).toBe(expected && `true unknown ${expected}`);
});
