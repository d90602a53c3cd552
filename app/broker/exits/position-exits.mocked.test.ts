import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type {
  BrokerExecution,
  BrokerHealth,
  BrokerId,
  BrokerOrder,
  OrderId,
} from '../../shared/broker-records';
import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import { readBrokerMeta } from '../broker-meta';
import { getBrokerConfig } from '../config';
import { buildManualOrderRequest } from '../manual-order';
import { createProtection, type LostExit } from '../protection';
import { BrokerRouter } from '../router';
import type { BrokerAccount, SimulationProvider } from '../types';
import { closePosition, failUntouched } from './close-position';
import { lookAfterDisplacedExits } from './displaced-exits';
import { makeOrder, stop, target } from './fixtures/orders';

// The broker is asked again and again without a pause.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

const now = () => Date.parse('2026-12-16T18:30:00Z');
const meta = readBrokerMeta('simulation', getBrokerConfig({}));
const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-exits-'));
const file = path.join(folder, 'exits.json');

/** What the broker holds, how it behaves, and what it was told to do. */
let broker: {
  position: number;
  averageCost: number;
  openOrders: BrokerOrder[];
  executions: Partial<BrokerExecution>[];
  calls: string[];
  /** Accepts cancels, but doesn't carry them out yet. */
  isSlow: boolean;
  /** Accepts orders before it fills them. */
  confirmsLate: boolean;
  onCancel: () => void;
  onModify: (orderId: OrderId) => void | Promise<void>;
  /** Throws to refuse the order; a market order fills otherwise. */
  onSubmit: (order: ManualOrderPayload) => void;
};

function openRouter(protection = createProtection({ file, now })): BrokerRouter {
  const provider: Partial<SimulationProvider> = {
    id: 'simulation',
    health: () => ({ configured: true, available: true, ...meta }) as BrokerHealth,
    openAccount: async () => account,
  };
  const account: BrokerAccount = {
    broker: 'simulation',
    accountKey: 'A1',
    async read() {
      const { position, averageCost, openOrders, executions } = broker;
      const positions = [{ symbol: 'ETH-USD', position, averageCost }];
      const trades = { openOrders, completedOrders: [], executions };
      return {
        account: { success: true, ...meta, positions } as never,
        trades: { success: true, ...meta, ...trades } as never,
      };
    },
    async cancelOrder(orderId) {
      broker.calls.push(`cancel ${orderId}`);
      broker.onCancel();
      // Cancelling one exit cancels both.
      broker.openOrders = broker.isSlow
        ? broker.openOrders.map((order) => ({ ...order, status: 'PendingCancel' }))
        : [];
      return { success: true };
    },
    async modifyOrder(orderId, { quantity }) {
      broker.calls.push(`${orderId} for ${String(quantity)}`);
      await broker.onModify(orderId);
      const size = Number(quantity);
      broker.openOrders = broker.openOrders.map((order) =>
        order.orderId === orderId ? { ...order, totalQuantity: size, remaining: size } : order,
      );
      return { success: true };
    },
    async submitOrder(order) {
      const { side, quantity, orderType, stopPrice } = order;
      broker.calls.push([side, quantity, stopPrice && `at ${stopPrice}`].filter(Boolean).join(' '));
      broker.onSubmit(order);
      const isFilled = orderType === 'market';
      const action = side === 'sell' ? 'SELL' : 'BUY';
      if (isFilled) broker.executions.push({ ...order, action });
      if (isFilled) broker.position += side === 'sell' ? -quantity : quantity;
      else broker.openOrders.push({ ...stop, orderId: 'restored', remaining: quantity });
      const isReported = isFilled && !broker.confirmsLate;
      const parent = { role: 'parent', status: isReported ? 'Filled' : 'Submitted' };
      return { ...meta, orders: [{ ...parent, filled: isReported ? quantity : 0 }] } as never;
    },
  };
  return new BrokerRouter({
    providers: { simulation: provider as SimulationProvider },
    getConfig: () => getBrokerConfig({ BROKER_PROFILE: 'simulation' }),
    protection,
    now,
  });
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  broker = {
    position: 6,
    averageCost: 100,
    openOrders: [target, stop],
    executions: [],
    calls: [],
    isSlow: false,
    confirmsLate: false,
    onCancel: () => {},
    onModify: () => {},
    onSubmit: () => {},
  };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

async function openExits(
  signals: Partial<StrategySignal>[] = [],
  announce = async (): Promise<void> => {},
  brokerId: BrokerId = 'simulation',
) {
  const protection = createProtection({ file, now });
  const router = openRouter(protection);
  return (body: object = {}) => {
    const terms = { symbol: 'ETH-USD', side: 'sell', orderType: 'market', quantity: 1, ...body };
    const exit = {
      ...buildManualOrderRequest(terms, now()),
      quantity: (body as { quantity?: number }).quantity ?? null,
      account: meta,
      execution: ((body as { execution?: object }).execution ?? {}) as never,
    };
    const readSignals = () => signals as StrategySignal[];
    const tools = { protection, readSignals, announce, now };
    const countStrategyShares = () => broker.position;
    return router
      .takeTurn('ETH-USD', {}, (account) =>
        closePosition({ ...account, broker: brokerId }, exit, { ...tools, countStrategyShares }),
      )
      .catch(failUntouched);
  };
}

/** The server looks after displaced exits a minute later. */
async function lookLater(): Promise<void> {
  vi.useFakeTimers({ now: now() });
  const later = () => now() + 60_000;
  const protection = createProtection({ file, now: later });
  const router = openRouter(protection);
  const stopLooking = lookAfterDisplacedExits({ router, protection, now: later });
  await vi.advanceTimersByTimeAsync(15_000);
  stopLooking();
  vi.useRealTimers();
}

/** Returns the exits on disk that the broker doesn't have for certain, as `missing stop-loss 6`. */
const readFile = () =>
  (JSON.parse(readFileSync(file, 'utf8')) as { lost: LostExit[] }[])
    .flatMap(({ lost }) => lost)
    .map(({ displacedAt, role, quantity, order }) =>
      displacedAt ? `displaced ${role} ${order.remaining}` : `missing ${role} ${quantity}`,
    );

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

test.each([
  ['is refused', new AppError('Halted.'), { outcome: 'refused' }],
  ['surely wasn’t sent', new AppError('Away.', { outcome: 'notSent' }), { outcome: 'notSent' }],
])('an exit that %s gets its stop-loss back', async (_, error, expected) => {
  broker.onSubmit = ({ orderType }) => {
    if (orderType === 'market') throw error;
  };
  const close = await openExits();
  expect(await close()).toMatchObject({ ...expected, stopLoss: 'restored', wasAnnounced: true });
  expect(broker.calls.slice(2)).toEqual(['sell 6', 'sell 6 at 95']);
  expect(readFile()).toEqual(['missing take-profit 6']);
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

test('a strategy’s stop-loss doesn’t outlive its exit', async () => {
  Object.assign(broker, { position: 60, openOrders: [{ ...stop, orderRef: 'strategy:dip:ETH' }] });
  const close = await openExits();
  await close({ quantity: 6, execution: { strategyId: 'other' } });
  expect(broker.calls).toEqual(['sell 6']);
  await close({ quantity: 6, execution: { strategyId: 'dip' } });
  expect(broker.calls.slice(1)).toEqual(['cancel stop', 'sell 6']);
});

test('an exit leaves the orders in other symbols alone', async () => {
  const reference = { symbol: 'BTC-USD', orderRef: 'strategy:dip:BTC-USD' };
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 2, ...reference });
  broker.openOrders = [entry, target, stop].map((order) => ({ ...order, ...reference }));
  const close = await openExits();
  await close({ quantity: 6, execution: { strategyId: 'dip' } });
  expect(broker.calls).toEqual(['sell 6']);
});

test('says that the position is bare when its stop-loss is refused, too', async () => {
  broker.onSubmit = () => {
    throw new AppError('Halted.');
  };
  const close = await openExits();
  expect(await close()).toMatchObject({
    outcome: 'refused',
    error: 'Halted.',
    stopLoss: 'missing',
  });
  expect(readFile()).toEqual(['missing take-profit 6', 'missing stop-loss 6']);
});

test('sells only what a stop-loss leaves that fills during the cancel', async () => {
  broker.onCancel = () => (broker.position = 2);
  const close = await openExits();
  expect(await close()).toMatchObject({ outcome: 'sent' });
  expect(broker.calls).toEqual(['cancel target', 'cancel stop', 'sell 2']);
});

const ownReference = 'strategy:dip:ETH-USD:1';

/**
 * An exit of a strategy that has seen `quantity` shares, of which its entry had bought `filled`, and
 * closes all of them or a part.
 */
const seen = (quantity: number, closes = quantity, filled = 0) => ({
  quantity: closes,
  execution: {
    strategyId: 'dip',
    symbol: 'ETH-USD',
    position: { quantity, averageCost: 100, fills: { [ownReference]: filled } },
  },
});
const fill = (action: 'BUY' | 'SELL', quantity: number): Partial<BrokerExecution> => ({
  symbol: 'ETH-USD',
  action,
  quantity,
  orderRef: ownReference,
});

const approved = ({ execution, ...exit }: ReturnType<typeof seen>) => ({
  ...exit,
  execution: { ...execution, isApproved: true },
});

test.each([
  ['what its entry has bought since', seen(4), 6, [fill('BUY', 2)], 'sell 6'],
  ['nothing that the user has bought since', seen(4), 6, [], 'sell 4'],
  ['no more than the user has approved', approved(seen(4)), 6, [fill('BUY', 2)], 'sell 4'],
  ['no shares that came to those of its entry', seen(4, 4, 4), 14, [fill('BUY', 4)], 'sell 4'],
  ['no more of a part', seen(4, 3), 6, [fill('BUY', 2)], 'sell 3'],
  ['only what its stop-loss has left', seen(6, 3), 4, [fill('SELL', 2)], 'sell 1'],
  ['the whole part after a sale by the user', seen(6, 3), 4, [], 'sell 3'],
  ['nothing after its stop-loss', seen(6, 2), 4, [fill('SELL', 2)], undefined],
])('a strategy’s exit closes %s', async (_, exit, position, executions, expected) => {
  Object.assign(broker, { position, executions, openOrders: [] });
  const reply = await (await openExits())(exit);
  expect(broker.calls[0]).toBe(expected);
  if (!expected) expect(reply).toMatchObject({ code: 'NO_POSITION_LEFT' });
});

test('an entry that fills while it gives way doesn’t leave bare shares behind', async () => {
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 2, remaining: 4 });
  Object.assign(broker, { position: 2, openOrders: [entry, stop] });
  broker.onCancel = () => {
    broker.position = 6;
    broker.executions = [{ ...fill('BUY', 6), orderId: 'entry' }];
  };
  const close = await openExits();
  expect(await close({ quantity: 2 })).toMatchObject({ outcome: 'sent', stopLoss: 'restored' });
  expect(broker.calls.slice(-2)).toEqual(['sell 2', 'sell 4 at 95']);
  expect(readFile()).toEqual([]);
});

test('a stop-loss that fills while it gives way isn’t put back for other shares', async () => {
  const own = { ...stop, orderRef: 'strategy:dip:ETH' };
  Object.assign(broker, { position: 60, openOrders: [own] });
  broker.onCancel = () => {
    broker.position = 54;
    broker.executions = [{ ...fill('SELL', 6), orderId: 'stop' }];
  };
  const close = await openExits();
  expect(await close(seen(60, 6))).toMatchObject({ code: 'NO_POSITION_LEFT', stopLoss: 'kept' });
  expect(broker.calls).toEqual(['cancel stop']);
  expect(readFile()).toEqual([]);
});

test('shares that never had a stop-loss get none after an exit that fills late', async () => {
  Object.assign(broker, { position: 60, openOrders: [{ ...stop, orderRef: 'strategy:dip:ETH' }] });
  broker.confirmsLate = true;
  const close = await openExits();
  const exit = { quantity: 6, execution: { strategyId: 'dip' } };
  expect(await close(exit)).toMatchObject({ outcome: 'sent', stopLoss: 'missing' });
  await lookLater();
  expect(broker.calls).toEqual(['cancel stop', 'sell 6']);
  expect(readFile()).toEqual([]);
});

test('Alpaca gets no exit that it would refuse beside a purchase', async () => {
  const purchase = makeOrder('purchase', { action: 'BUY', parentId: null });
  broker.openOrders.push(purchase);
  const close = await openExits([], undefined, 'alpaca');
  const refusal = { outcome: 'notSent', code: 'ALPACA_WASH_TRADE' };
  expect(await close()).toMatchObject({ ...refusal, cancelledOrders: [], wasAnnounced: false });
  expect(broker.calls).toEqual([]);

  // Without exits in the way, Alpaca decides.
  broker.openOrders = [purchase];
  broker.onSubmit = () => {
    throw new AppError(codedText('ALPACA_WASH_TRADE'), { outcome: 'notSent' });
  };
  expect(await close()).toMatchObject(refusal);
  expect(broker.calls).toEqual(['sell 6']);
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

test.each([
  ['puts the stop-loss of a bare position back', 60_000, {}, ['sell 6 at 95']],
  ['does so after the clock was set back', -3_600_000, {}, ['sell 6 at 95']],
  ['leaves a new position alone', 60_000, { averageCost: 80 }, []],
  ['leaves yesterday’s position alone', 86_400_000, {}, []],
])('after a lost reply or a crash, the next start %s', async (_, laterMs, change, orders) => {
  vi.useFakeTimers({ now: now() });
  vi.spyOn(console, 'error').mockReturnValue();
  broker.onSubmit = () => {
    throw new AppError('No answer.', { outcome: 'unknown' });
  };
  const close = await openExits();
  expect(await close()).toMatchObject({ outcome: 'unknown', stopLoss: 'missing' });
  expect(broker.calls.slice(2)).toEqual(['sell 6']);

  Object.assign(broker, { onSubmit: () => {}, ...change });
  // At first, another program has locked the file.
  renameSync(file, `${file}.locked`);
  mkdirSync(file);
  const later = () => now() + laterMs;
  const protection = createProtection({ file, now: later });
  const router = openRouter(protection);
  const stopLooking = lookAfterDisplacedExits({ router, protection, now: later });
  await vi.advanceTimersByTimeAsync(15_000);
  rmdirSync(file);
  renameSync(`${file}.locked`, file);
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  const missing = ['missing take-profit 6', ...(orders.length > 0 ? [] : ['missing stop-loss 6'])];
  await vi.waitFor(() => expect(readFile()).toEqual(missing));
  stopLooking();
  expect(broker.calls.slice(3)).toEqual(orders);
});

test('the stop-loss of what an entry has bought outlives the cancel of the rest', async () => {
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, filled: 2, remaining: 4 });
  Object.assign(broker, { position: 2, openOrders: [entry, target, stop] });
  const router = openRouter();
  await router.readAccount();
  await router.cancelOrder('entry');

  await lookLater();
  expect(broker.calls).toEqual(['cancel entry', 'sell 2 at 95']);
  expect(readFile()).toEqual([]);
});

test.each([
  ['in full', 0, []],
  ['in part', 2, ['sell 2 at 95']],
])('shares bought after an entry was cancelled %s don’t get its stop-loss', async (...row) => {
  const [, filled, restored] = row;
  const entry = makeOrder('entry', {
    action: 'BUY',
    parentId: null,
    filled,
    remaining: 6 - filled,
  });
  const openOrders = [entry, stop];
  Object.assign(broker, { position: filled, openOrders });
  if (filled) broker.executions = [{ ...fill('BUY', filled), orderId: 'entry' }];
  const router = openRouter();
  await router.readAccount();
  await router.cancelOrder('entry');
  broker.position += 10;

  await lookLater();
  expect(broker.calls.slice(1)).toEqual(restored);
  expect(readFile()).toEqual([]);
});

test('a stop-loss that the user cancels after its entry was changed stays away', async () => {
  const entry = makeOrder('entry', { action: 'BUY', parentId: null, remaining: 6 });
  Object.assign(broker, { position: 0, openOrders: [entry, target, stop] });
  const router = openRouter();
  await router.readAccount();
  await router.modifyOrder('entry', { price: 99 });
  Object.assign(broker, { position: 6, openOrders: [target, stop] });
  await router.cancelOrder('stop');

  await lookLater();
  expect(broker.calls.slice(1)).toEqual(['cancel stop']);
});

test.each(['cancelOrder', 'modifyOrder'] as const)(
  'an entry that fills during %s, which the broker carries out late, gets its stop-loss back',
  async (act) => {
    const entry = makeOrder('entry', { action: 'BUY', parentId: null, remaining: 6 });
    // The user's own shares have no stop-loss.
    Object.assign(broker, { position: 60, openOrders: [entry, target, stop], isSlow: true });
    const router = openRouter();
    await router.readAccount();
    await router[act]('entry', { price: 99 });
    const pending = {
      ...entry,
      status: act === 'cancelOrder' ? 'PendingCancel' : 'PendingReplace',
    };
    broker.openOrders = [pending, target, stop];
    await lookLater();
    const executions = [{ ...fill('BUY', 2), orderId: 'entry' }];
    const filled = { position: 62, averageCost: 101, openOrders: [], executions };
    Object.assign(broker, { ...filled, calls: [] });
    await lookLater();
    expect(broker.calls).toEqual(['sell 2 at 95']);
    expect(readFile()).toEqual([]);
  },
);

test('an exit that the broker reduces late, although it was given up, is made good', async () => {
  broker.openOrders = [stop];
  const pending = { ...stop, status: 'PendingReplace' };
  broker.onModify = () => {
    broker.openOrders = [pending];
    throw new AppError('No answer.', { outcome: 'unknown' });
  };
  const close = await openExits();
  expect(await close({ quantity: 2 })).toMatchObject({ code: 'EXITS_NOT_CANCELLED' });
  broker.openOrders = [{ ...stop, totalQuantity: 4, remaining: 4 }];
  await lookLater();
  expect(broker.calls).toEqual(['stop for 4', 'sell 2 at 95']);
});

test.each([
  ['the take-profit smaller', 'stop', 'missing take-profit 2'],
  ['the stop-loss smaller', 'target', 'missing stop-loss 2'],
])('a crash that leaves %s is noticed', async (_, isHanging, missing) => {
  vi.useFakeTimers({ now: now() });
  if (isHanging === 'target') broker.openOrders.reverse();
  broker.onModify = (orderId) => (orderId === isHanging ? new Promise(() => {}) : undefined);
  void (await openExits())({ quantity: 2 });
  await vi.waitFor(() => expect(broker.calls).toHaveLength(2));
  await lookLater();
  expect(readFile()).toEqual([missing]);
  expect(broker.calls).toHaveLength(2);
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
