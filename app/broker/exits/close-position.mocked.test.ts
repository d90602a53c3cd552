import { mkdirSync, readFileSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import type { DailyTradesSnapshot } from '../../shared/broker-records';
import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import type { ProtectedAccount } from '../protection/records';
import {
  broker,
  file,
  now,
  openExits,
  openRouter,
  readFile,
  setUpBroker,
} from './fixtures/exit-broker';
import { makeOrder, stop, target } from '../../shared/exit-plans/fixtures/orders';

setUpBroker();

// The broker is asked again and again without a pause.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

test('two exits at once never sell more than the position', async () => {
  const close = await openExits();
  const replies = await Promise.all([close(), close()]);
  expect(broker.calls).toEqual(['cancel target', 'cancel stop', 'sell 6']);
  expect(replies).toMatchObject([
    { outcome: 'sent', stopLoss: 'kept', cancelledOrders: [target, stop] },
    { outcome: 'refused', code: 'NO_POSITION_LEFT', wasAnnounced: false },
  ]);
  expect(readFile()).toEqual([]);
});

test('a part is sold beside exits that are reduced to the rest', async () => {
  const close = await openExits();
  const reduced = ['target for 4', 'stop for 4', 'sell 2'];
  expect(await close({ quantity: 2 })).toMatchObject({ outcome: 'sent', cancelledOrders: [] });
  expect(broker.calls).toEqual(reduced);

  Object.assign(broker, { position: 6, openOrders: [target, stop], calls: [] });
  broker.onSubmit = () => {
    throw new AppError('Halted.');
  };
  expect(await close({ quantity: 2 })).toMatchObject({ outcome: 'refused', stopLoss: 'kept' });
  expect(broker.calls).toEqual([...reduced, 'target for 6', 'stop for 6']);
  expect(readFile()).toEqual([]);
});

test('a take-profit that fills while it is reduced leaves no exit for more than is held', async () => {
  broker.onModify = (orderId) => {
    if (orderId !== 'target' || broker.position < 6) return;
    broker.position = 4;
    broker.openOrders = broker.openOrders.map((order) => ({ ...order, remaining: 4 }));
  };
  expect(await (await openExits())({ quantity: 3 })).toMatchObject({ outcome: 'notSent' });
  expect(broker.openOrders).toMatchObject([{ remaining: 4 }, { remaining: 4 }]);
});

test('a strategy’s exit isn’t sent if the computer sleeps into the next day while others give way', async () => {
  broker.openOrders = [{ ...stop, parentId: null }];
  const execution = { strategyId: 'dip', createdAt: new Date(now() - 86_400_000).toISOString() };
  const reply = await (await openExits())({ quantity: 6, execution });
  expect(reply).toMatchObject({ outcome: 'notSent', stopLoss: 'restored' });
  expect(broker.calls).toEqual(['cancel stop', 'sell 6 at 95']);
});

test('an exit leaves the orders in other symbols alone', async () => {
  const reference = { symbol: 'BTC-USD', orderRef: 'strategy:dip:BTC-USD' };
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 2, ...reference });
  broker.openOrders = [entry, target, stop].map((order) => ({ ...order, ...reference }));
  const close = await openExits();
  await close({ quantity: 6, execution: { strategyId: 'dip' } });
  expect(broker.calls).toEqual(['sell 6']);
});

test('sells only what a stop-loss leaves that fills during the cancel', async () => {
  broker.onCancel = () => (broker.position = 2);
  const close = await openExits();
  expect(await close()).toMatchObject({ outcome: 'sent' });
  expect(broker.calls).toEqual(['cancel target', 'cancel stop', 'sell 2']);
});

describe('at Alpaca, which takes no exit at market beside a purchase', () => {
  const purchase = makeOrder('purchase', { action: 'BUY', parentId: null, orderRef: 'MANUAL' });
  const itsStop = { ...stop, orderId: 'its stop', parentId: 'purchase' };

  const breakout = { ...purchase, orderType: 'STP LMT', auxPrice: 120 };
  test.each([
    ['below', purchase],
    ['above', breakout],
  ])('one that waits for a price %s ends, and the user can send it again', async (_, waiting) => {
    broker.openOrders = [waiting, itsStop, target, stop];
    const close = await openExits([], undefined, 'alpaca');
    expect(await close()).toMatchObject({ outcome: 'sent', cancelledOrders: [target, stop] });
    expect(broker.calls).toEqual(['cancel purchase', 'cancel target', 'cancel stop', 'sell 6']);
    const accounts = JSON.parse(readFileSync(file, 'utf8')) as ProtectedAccount[];
    const reported = accounts.flatMap(({ endedEntries = [] }) => endedEntries);
    expect(reported).toMatchObject([{ order: { orderId: 'purchase' } }]);
  });

  test('the exits stay as long as it may still fill', async () => {
    Object.assign(broker, { openOrders: [purchase, target, stop], isSlow: true });
    const close = await openExits([], undefined, 'alpaca');
    expect(await close()).toMatchObject({ outcome: 'notSent', code: 'EXITS_NOT_CANCELLED' });
    expect(broker.calls).toEqual(['cancel purchase']);
  });

  test('the stop-loss of somebody else’s short position stays', async () => {
    Object.assign(broker, { position: -6, strategies: [6, -12], openOrders: [breakout] });
    const close = await openExits([], undefined, 'alpaca');
    const execution = { strategyId: 'dip' };
    expect(await close({ quantity: 6, execution })).toMatchObject({ code: 'ALPACA_ORDER_AGAINST' });
    expect(broker.calls).toEqual([]);
  });

  test('another one is named, and the exits stay', async () => {
    broker.openOrders = [target, stop, { ...purchase, orderType: 'MKT' }];
    const close = await openExits([], undefined, 'alpaca');
    const refusal = { outcome: 'notSent', code: 'ALPACA_ORDER_AGAINST', wasAnnounced: false };
    const error = expect.stringContaining('BUY\u00A06\u00A0ETH-USD\u00A0MKT') as string;
    expect(await close()).toMatchObject({ ...refusal, error });
    expect(broker.calls).toEqual([]);
  });
});

test('Alpaca takes a part only once all entries that still fill have ended', async () => {
  const entries = [1, 2].flatMap((orderId) => {
    const terms = { parentId: null, action: 'BUY', filled: 2, remaining: 4 } as const;
    return [makeOrder(orderId, terms), { ...stop, orderId: `${orderId}-SL`, parentId: orderId }];
  });
  for (const [openOrders, cancelled] of [
    // Two shares have no stop-loss.
    [entries.slice(0, 2), ['cancel 1', 'cancel 1-SL']],
    [entries, ['cancel 1', 'cancel 2', 'cancel 1-SL', 'cancel 2-SL']],
  ] as const) {
    Object.assign(broker, { position: 4, openOrders, calls: [] });
    const close = await openExits([], undefined, 'alpaca');
    expect(await close({ quantity: 1 })).toMatchObject({ outcome: 'sent' });
    expect(broker.calls.slice(0, cancelled.length + 1)).toEqual([...cancelled, 'sell 1']);
  }
});

test('Alpaca reduces no exits of which one has filled in part, so they are cancelled', async () => {
  const openOrders = [
    { ...target, filled: 2, remaining: 4 },
    { ...stop, totalQuantity: 4, remaining: 4 },
  ];
  Object.assign(broker, { position: 4, openOrders });
  const close = await openExits([], undefined, 'alpaca');
  await close({ quantity: 1 });
  expect(broker.calls).toEqual(['cancel target', 'cancel stop', 'sell 1']);
});

test('an entry that was ended is named also if the broker takes long to cancel it', async () => {
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 4, remaining: 2 });
  const orderRef = 'MANUAL-1';
  const openOrders = [entry, stop].map((order) => ({ ...order, orderRef }));
  Object.assign(broker, { position: 4, openOrders, isSlow: true });
  const readNames = async () => {
    const { trades } = await openRouter().readAccount();
    return (trades as DailyTradesSnapshot).cancelledEntries?.map(({ orderId }) => orderId);
  };
  // The strategy tries again.
  for (let attempt = 1; attempt <= 2; attempt++)
    expect(await (await openExits())()).toMatchObject({ code: 'EXITS_NOT_CANCELLED' });
  expect(await readNames()).toEqual([]);
  broker.openOrders = [];
  expect(await readNames()).toEqual(['entry']);
});

test('an account that takes no orders keeps its exits', async () => {
  broker.tradingBlock = codedText('ALPACA_ACCOUNT_BLOCKED');
  const refusal = { outcome: 'refused', code: 'ALPACA_ACCOUNT_BLOCKED', stopLoss: 'kept' };
  expect(await (await openExits())()).toMatchObject(refusal);
  expect(broker.calls).toEqual([]);
});

test('isn’t sent beside exits that may still fill while they are cancelled', async () => {
  broker.isSlow = true;
  const close = await openExits();
  expect(await close()).toMatchObject({ outcome: 'notSent', code: 'EXITS_NOT_CANCELLED' });
  expect(await close()).toMatchObject({ outcome: 'notSent', code: 'EXITS_NOT_CANCELLED' });
  expect(broker.calls).toEqual(['cancel target', 'cancel stop', 'cancel target', 'cancel stop']);
  expect(readFile()).toEqual(['displaced take-profit 6', 'displaced stop-loss 6']);
  broker.isSlow = false;
  expect(await close()).toMatchObject({ outcome: 'sent', stopLoss: 'kept' });
});

test('an exit that mustn’t be sent cancels nothing', async () => {
  const close = await openExits([], async () => {
    throw new AppError('Paused.', { code: 'STRATEGY_NOT_ACTIVE', outcome: 'refused' });
  });
  expect(await close()).toMatchObject({ outcome: 'refused', code: 'STRATEGY_NOT_ACTIVE' });
  expect(broker.calls).toEqual([]);
});

test.each([
  ['on a full disk', 'ENOSPC', 'The disk is full'],
  ['while the log is locked', 'EBUSY', "The log can't be written"],
])('%s, an exit is sent with a warning', async (_, code, warning) => {
  vi.spyOn(console, 'error').mockReturnValue();
  // The list of the cancelled stop-losses can't be written either.
  mkdirSync(file, { recursive: true });
  const close = await openExits([], async () => {
    throw Object.assign(new Error('unwritable'), { code });
  });
  const reply = await close();
  expect(broker.calls.at(-1)).toBe('sell 6');
  expect(reply).toMatchObject({ outcome: 'sent', wasAnnounced: false });
  expect(JSON.stringify(reply)).toContain(warning);
});

test('a broker that changes no exit of a bracket keeps it whole, and no part is sold', async () => {
  broker.onModify = () => {
    throw new AppError('Not supported.');
  };
  const close = await openExits();
  expect(await close({ quantity: 2 })).toMatchObject({
    outcome: 'notSent',
    code: 'EXITS_NOT_CANCELLED',
    stopLoss: 'kept',
  });
  expect(broker.calls).toEqual(['target for 4']);
  expect(readFile()).toEqual([]);
});
