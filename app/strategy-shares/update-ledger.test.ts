import { expect, test } from 'vitest';
import { sumFills, type OrderFill } from './balance';
import { currentBalance, followCosts, listTrades, openLedger, type Reading } from './ledger';
import { updateLedger } from './update-ledger';

const TODAY = '2026-03-02';
const TOMORROW = '2026-03-03';

/** An order of the strategy `a` or `b`, or of the user. */
function order(
  orderId: string,
  shares: number,
  price: number,
  { owner = 'a', isEntry = false, time = `${TODAY}T15:00:00.000Z` } = {},
): OrderFill {
  const cause = { strategyId: owner, signalId: `signal of ${owner}`, isEntry };
  return {
    orderId,
    shares,
    price,
    time,
    reason: 'broker_exit',
    ...(owner !== 'user' && { cause }),
  };
}
const entry = order('entry', 100, 10, { isEntry: true });
const target = { ...order('target', -100, 12), reason: 'broker_take_profit' };
const byUser = (shares: number) => order('hand', shares, 12, { owner: 'user' });

const later = (shares: number) =>
  order('later', shares, 12, { owner: 'user', time: `${TODAY}T16:00:00.000Z` });

const unexplained = ({ cause: _, ...fill }: OrderFill): OrderFill => fill;

type Step = Partial<Reading>;

/** What is held after the readings, and the trades as [owner, quantity, entry price, exit price, 'estimated']. */
function follow(steps: Step[], user = 0) {
  let ledger = openLedger(TODAY, user);
  for (const step of steps) {
    const date = step.date ?? TODAY;
    const none = {
      shares: 0,
      averageCost: null,
      fills: [],
      earlierFills: [],
      filled: [],
      unfilled: [],
      resting: [],
      approved: [],
    };
    const reading = { ...none, date, time: `${date}T21:00:00.000Z`, ...step };
    ({ ledger } = updateLedger(ledger, reading));
  }
  const balance = currentBalance(ledger);
  const strategies = Object.entries(balance.strategies).map(([id, { shares }]) => [id, shares]);
  return {
    held: { ...(Object.fromEntries(strategies) as object), user: balance.user },
    trades: listTrades(ledger).map((trade) => [
      trade.strategyId,
      trade.quantity,
      trade.entryPrice,
      trade.exitPrice,
      ...(trade.isEstimated ? ['estimated'] : []),
    ]),
    ledger,
  };
}

const bought: Step = { shares: 400, fills: [entry] };

test.each<[string, Step[], object, unknown[][]?]>([
  ['its entry has filled', [bought], { a: 100, user: 300 }],
  [
    'the account is still behind the fill',
    [{ shares: 300, fills: [entry] }],
    { a: 100, user: 300 },
  ],
  [
    'the user buys more and sells that again',
    [
      bought,
      { shares: 400, fills: [entry, byUser(50), order('hand 2', -50, 13, { owner: 'user' })] },
    ],
    { a: 100, user: 300 },
  ],
  [
    'the user sells more than their own shares',
    [bought, { shares: 60, fills: [entry, byUser(-340)] }],
    { a: 60, user: 0 },
    [['a', 40, 10, 12]],
  ],
  [
    'the user sells some of the shares that have just come without an order',
    [
      { shares: 100, fills: [entry, byUser(-300)] },
      { shares: 145, fills: [entry, byUser(-300), later(-5)] },
      { shares: 145, time: `${TODAY}T21:01:00.000Z`, fills: [] },
    ],
    { a: 100, user: 45 },
  ],
  [
    'shares come without an order after the user has sold its own',
    [
      { shares: 0, fills: [entry, byUser(-400)] },
      { shares: 50, time: `${TODAY}T21:01:00.000Z`, fills: [] },
      { shares: 45, time: `${TODAY}T21:02:00.000Z`, fills: [later(-5)] },
    ],
    { user: 45 },
    [['a', 100, 10, 12]],
  ],
  [
    'shares come from elsewhere after its order was never sent',
    [{ shares: 300 }, { shares: 400, approved: [entry] }],
    { user: 400 },
  ],
  [
    'its exit fills further',
    [
      bought,
      { shares: 360, fills: [entry, order('exit', -40, 11)] },
      { shares: 300, fills: [entry, order('exit', -100, 11.5)] },
    ],
    { user: 300 },
    [['a', 100, 10, 11.5]],
  ],
  [
    'the broker lists a fill that was estimated before',
    [
      { shares: 400, fills: [entry], resting: [order('stop', -100, 8)] },
      { shares: 300, time: `${TODAY}T21:01:00.000Z`, fills: [entry] },
      { shares: 300, fills: [entry, order('stop', -100, 7.9)] },
    ],
    { user: 300 },
    [['a', 100, 10, 7.9]],
  ],
  [
    'its exit also sells shares that it has taken over',
    [bought, { fills: [entry, order('exit', -400, 11)] }],
    { user: 0 },
    [['a', 100, 10, 11]],
  ],
  [
    'another strategy sells short',
    [
      bought,
      { shares: 300, fills: [entry, order('short', -100, 9, { owner: 'b', isEntry: true })] },
    ],
    { a: 100, b: -100, user: 300 },
  ],
  [
    'its signals are lost',
    [bought, { shares: 400, fills: [unexplained(entry)] }],
    { a: 100, user: 300 },
  ],
  [
    'the broker lists the fill no more',
    [bought, { shares: 400 }, { shares: 400, date: TOMORROW }],
    { a: 100, user: 300 },
  ],
])('when %s, everybody holds their own shares', (_, steps, held, trades = []) => {
  expect(follow(steps, 300)).toMatchObject({ held, trades });
});

test.each<[string, [number, Partial<OrderFill>?][], object]>([
  ['opens its own position beside the user’s', [[20]], { c: 20, user: 30 }],
  ['closes that first', [[20], [-20]], { user: 30 }],
  ['sells what the user holds if it has none', [[-20]], { user: 10 }],
  ['sells short once the user’s are sold', [[-30], [-10]], { c: -10, user: 0 }],
  ['sells by its stop-loss', [[20], [-20, { reason: 'broker_stop_loss' }]], { user: 30 }],
  [
    'sells short beside them with exits of its own',
    [[-20, { hasExits: true }]],
    { c: -20, user: 30 },
  ],
])('an order of a client strategy %s', (_, orders, held) => {
  const cause = { strategyId: 'c', signalId: '' };
  const fills = orders.map(([shares, more], index) => {
    return { ...order(`${index}`, shares, 10), cause, ...more };
  });
  const shares = fills.reduce((sum, fill) => sum + fill.shares, 30);
  expect(follow([{ shares, fills }], 30).held).toEqual(held);
});

test('a client strategy that sells all, with shares that have just come, has sold none short', () => {
  const cause = { strategyId: 'c', signalId: '' };
  const sold = { fills: [{ ...order('exit', -51, 10), cause }] };
  const steps = [{ shares: 0.5 }, sold, { ...sold, time: `${TODAY}T21:01:00.000Z` }];
  expect(follow(steps, 0.5).held).toEqual({ user: 0 });
});

test.each<[string, Step, Step, object, unknown[][]?]>([
  [
    'an entry that rested',
    { resting: [entry] },
    { shares: 36, averageCost: 9.5 },
    { a: 36, user: 0 },
  ],
  [
    'no entry that has ended with nothing filled, but shares came from elsewhere and',
    { resting: [entry] },
    { shares: 150, unfilled: [entry] },
    { user: 150 },
  ],
  [
    'an entry sent ten seconds before',
    {},
    { shares: 100, averageCost: 9.5, approved: [entry] },
    { a: 100, user: 0 },
  ],
  [
    'no order, but fewer shares came than an entry was for that may not have been sent,',
    {},
    { shares: 30, averageCost: 5, approved: [entry] },
    { user: 30 },
  ],
  [
    "the user's own order, beside a strategy's,",
    { resting: [entry, byUser(36)] },
    { shares: 36, averageCost: 9.5 },
    { user: 36 },
  ],
  [
    'no order, but as many shares came as an entry had bought the day before,',
    { shares: 100, fills: [entry] },
    { shares: 200, approved: [entry] },
    { a: 100, user: 100 },
  ],
  [
    'an entry of last week that was never sent',
    {},
    {
      shares: 100,
      approved: [order('old', 100, 10, { isEntry: true, time: '2026-02-23T15:00:00.000Z' })],
    },
    { user: 100 },
  ],
  [
    'a stop',
    { shares: 400, fills: [entry], resting: [order('stop', -100, 8), byUser(-300)] },
    { shares: 300 },
    { user: 300 },
    [['a', 100, 10, 8, 'estimated']],
  ],
  [
    'a part of a stop',
    { shares: 400, fills: [entry], resting: [order('stop', -100, 8)] },
    {
      shares: 340,
      resting: [order('stop', -40, 8)],
      filled: [order('stop', -60, 8)],
    },
    { a: 40, user: 300 },
    [['a', 60, 10, 8, 'estimated']],
  ],
  [
    'no part of a stop that was only made smaller',
    { shares: 400, fills: [entry], resting: [order('stop', -400, 8)] },
    { shares: 340, resting: [order('stop', -340, 8)], unfilled: [order('stop', -340, 8)] },
    { a: 100, user: 240 },
  ],
  [
    'a target',
    {
      shares: 400,
      fills: [entry],
      resting: [order('stop', -100, 8), target],
    },
    { shares: 300, filled: [target] },
    { user: 300 },
    [['a', 100, 10, 12, 'estimated']],
  ],
  [
    'a stop that the broker still lists',
    { shares: 400, fills: [entry], resting: [order('stop', -100, 8)] },
    { shares: 300, earlierFills: [entry, order('stop', -100, 7.9)] },
    { user: 300 },
    [['a', 100, 10, 7.9]],
  ],
  [
    'the stops of a long and of a larger short position',
    {
      shares: -20,
      fills: [entry, order('short', -120, 11, { owner: 'b', isEntry: true })],
      resting: [order('stop', -100, 8), order('stop of b', 120, 12, { owner: 'b' })],
    },
    {},
    { user: 0 },
    [
      ['a', 100, 10, 8, 'estimated'],
      ['b', 120, 11, 12, 'estimated'],
    ],
  ],
  [
    'a stop of a short position that had hidden the shares of the user',
    { fills: [order('short', -100, 10, { isEntry: true })], resting: [order('stop', 100, 10.5)] },
    { shares: 100, averageCost: 10.5 },
    { user: 100 },
    [['a', 100, 10, 10.5, 'estimated']],
  ],
  ['no order, but the user bought', {}, { shares: 50, averageCost: 9 }, { user: 50 }],
])('overnight, %s filled', (_, evening, morning, held, trades = []) => {
  const { shares: before = 0, fills = [] } = evening;
  const user = before - fills.reduce((total, fill) => total + fill.shares, 0);
  const steps = [evening, { date: TOMORROW, ...morning }, { date: TOMORROW, ...morning }];
  expect(follow(steps, user)).toMatchObject({ held, trades });
});

test.each([
  // An exit of the whole position, as the account shows it.
  [0.5, 63, { a: -1, user: 0.5 }, 63],
  [20, 44, { a: -20, user: 20 }, 44],
  [20, 50, { a: -20, user: 26 }, 44],
  [-20, 84, { user: 0 }, 64],
])(
  'beside %d shares of the user, a purchase of %d covers what a strategy has sold short',
  (user, bought, held, quantity) => {
    const short = order('short', -64, 12, { isEntry: true });
    const fills = [short, { ...byUser(bought), price: 11 }];
    expect(follow([{ shares: user - 64 + bought, fills }], user)).toMatchObject({
      held,
      trades: [['a', quantity, 12, 11]],
    });
  },
);

test('an entry that filled unseen has the price that the account has paid', () => {
  const evening = { shares: 100, averageCost: 8, resting: [entry] };
  const morning = { date: TOMORROW, shares: 200, averageCost: 9.25 };
  const { ledger } = follow([evening, morning], 100);
  expect(currentBalance(ledger).strategies).toMatchObject({ a: { shares: 100, price: 10.5 } });
});

test.each([
  ['2:1', 2, { a: 200, user: 600 }],
  ['1:10', 0.1, { a: 10, user: 30 }],
  ['3:2', 1.5, { a: 150, user: 450 }],
  // The strategy would have 14.29 shares.
  ['1:7, with parts of shares paid out', 1 / 7, { a: 14, user: 43 }],
])('a split %s changes shares and prices', (_, factor, held) => {
  const evening = { ...bought, averageCost: 40, resting: [order('stop', -100, 8)] };
  const shares = Math.trunc(400 * factor);
  // Brokers round it.
  const morning = { date: TOMORROW, shares, averageCost: 40 / factor + 0.004 };
  // The app was open all night.
  const midnight = { date: TOMORROW, shares: 400, averageCost: 40 };
  const { ledger, ...result } = follow([evening, midnight, morning], 300);
  expect(result).toMatchObject({ held, trades: [] });
  expect(currentBalance(ledger).strategies['a']?.price).toBeCloseTo(10 / factor);
  expect(ledger.openingCost).toBeCloseTo(40 / factor, 1);
});

test('no order has sold the part of a share that a split has left over', () => {
  const fills = [{ ...entry, shares: 12 }];
  const evening = { shares: 12, averageCost: 10, fills, resting: [order('stop', -12, 8)] };
  const stop = order('stop', -1, 80);
  const morning = { date: TOMORROW, shares: 1, averageCost: 100, resting: [stop] };
  expect(follow([evening, morning])).toMatchObject({ held: { a: 1 }, trades: [] });
});

test('of two entries just sent, the one that the broker still lists keeps its price', () => {
  const other = order('other', 100, 11, { owner: 'b', isEntry: true });
  const morning = { date: TOMORROW, shares: 200, averageCost: 10.5 };
  const { ledger } = follow([{}, { ...morning, earlierFills: [entry], approved: [other] }]);
  expect(currentBalance(ledger).strategies).toMatchObject({ a: { price: 10 }, b: { price: 11 } });
});

test('a split may follow an entry that nobody has seen fill', () => {
  const morning = { date: TOMORROW, shares: 10, averageCost: 100, earlierFills: [entry] };
  expect(follow([{}, morning])).toMatchObject({ held: { a: 10, user: 0 }, trades: [] });
});

test('a split may come before a fill of a day that nobody has seen', () => {
  const time = `${TOMORROW}T15:00:00.000Z`;
  const earlierFills = [entry, order('exit', -100, 5.5, { time })];
  const later = { date: '2026-03-04', shares: 100, averageCost: 5, earlierFills };
  expect(follow([{ ...bought, shares: 100, averageCost: 10 }, later])).toMatchObject({
    held: { a: 100, user: 0 },
    trades: [['a', 100, 5, 5.5]],
  });
});

test('a split may come before a purchase that is there when somebody looks', () => {
  const time = `${TOMORROW}T14:30:00.000Z`;
  const fills = [order('later', 40, 5.5, { owner: 'user', time })];
  const averageCost = (200 * 5 + 40 * 5.5) / 240;
  const morning = { date: TOMORROW, shares: 240, averageCost, fills };
  expect(follow([{ ...bought, shares: 100, averageCost: 10 }, morning])).toMatchObject({
    held: { a: 200, user: 40 },
    trades: [],
  });
});

test('a split is told from a stop that fills in the same night', () => {
  const evening = { ...bought, averageCost: 40, resting: [order('stop', -100, 8)] };
  const morning = { date: TOMORROW, shares: 600, averageCost: 20 };
  expect(follow([evening, morning], 300)).toMatchObject({
    held: { user: 600 },
    trades: [['a', 200, 5, 4, 'estimated']],
  });
});

test('a purchase after the last look is no split, however much it changes the average cost', () => {
  const later = { ...byUser(100), price: 50 };
  const morning = { date: TOMORROW, shares: 110, averageCost: 54.5, earlierFills: [later] };
  const { held } = follow([{ shares: 10, averageCost: 100 }, morning], 10);
  expect(held).toEqual({ user: 110 });
});

test.each([
  [61, 30],
  // Like a split 11:9, which nobody does.
  [90, 20],
])('beside %d shares, %d that cost nothing are no split', (own, free) => {
  const evening = { shares: own, averageCost: 100, fills: [{ ...entry, shares: own, price: 100 }] };
  const shares = own + free;
  const morning = { date: TOMORROW, shares, averageCost: (own * 100) / shares };
  expect(follow([evening, morning]).held).toEqual({ a: own, user: free });
});

test.each([5.8064, 5.8065])('a cost of nothing, rounded to %d, is no split', (averageCost) => {
  const short = { ...entry, shares: -20 };
  const evening = { shares: 11, fills: [short], resting: [order('target', 20, 9)] };
  const fills = [order('target', 20, 9, { time: `${TOMORROW}T14:30:00.000Z` })];
  const morning = { date: TOMORROW, shares: 31, averageCost, fills };
  expect(follow([evening, morning], 31).held).toEqual({ user: 31 });
});

test.each<[string, Step, [number, number, number?][], Step, number | null]>([
  [
    'stopped out after several fills',
    {},
    [
      [4, 99],
      [6, 101.5],
      [-10, 95.5],
    ],
    {},
    -50,
  ],
  ['of shares from before', { shares: 15, averageCost: 105 }, [[-15, 100]], {}, -75],
  ['of shares whose cost nobody knows', { shares: 15 }, [[-15, 100]], {}, null],
  [
    'after another purchase',
    {},
    [
      [10, 106],
      [10, 100],
      [-10, 101],
    ],
    {},
    -20,
  ],
  [
    'after a sale and a cheaper purchase',
    { shares: 10, averageCost: 100 },
    [
      [-8, 100],
      [8, 90],
      [-10, 90],
    ],
    {},
    -20,
  ],
  ['that covers and buys', { shares: -10, averageCost: 100 }, [[20, 98]], {}, 20],
  [
    'of shares that were bought in the night',
    { date: TODAY },
    [[-10, 95]],
    { date: TOMORROW, earlierFills: [{ ...entry, shares: 10, price: 100 }] },
    -50,
  ],
])('the account’s result of an order %s', (_, before, orders, step, expected) => {
  const date = step.date ?? TODAY;
  const time = `${date}T16:00:00.000Z`;
  const fills = orders.map(([shares, price], index) => order(`${index}`, shares, price, { time }));
  const bought = sumFills([...fills, ...(step.earlierFills ?? [])]);
  const shares = (before.shares ?? 0) + bought;
  const { ledger } = follow([before, { ...step, shares, fills }], before.shares);
  const last = fills.at(-1)!;
  const gain = followCosts(ledger, ledger.fills).gains.get(last.orderId) ?? null;
  expect(gain && gain * Math.abs(last.shares)).toBe(expected);
});
