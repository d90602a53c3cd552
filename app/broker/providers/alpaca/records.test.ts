/** Replies that the stand-in doesn't produce by itself. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { etToInstant } from '../../../shared/market-time';
import { readBrokerMeta } from '../../broker-meta';
import { getBrokerConfig } from '../../config';
import { convertAccount } from './account';
import { makeAccount, wednesday, type TestAccount } from '../../../../tests/helpers/alpaca-account';

let account: TestAccount;
beforeEach(async () => {
  account = await makeAccount();
});
afterEach(() => account.alpaca.stop());

const answer = (body: unknown) =>
  account.alpaca.failNext({ status: 200, body: JSON.stringify(body) });
const submittedAt = new Date(wednesday).toISOString();
const meta = readBrokerMeta('alpaca', getBrokerConfig({}));

const order = { symbol: 'AAPL', side: 'buy', type: 'limit', qty: '10', submitted_at: submittedAt };

test.each(['done_for_day', 'stopped', 'suspended', 'pending_cancel', 'pending_replace'])(
  'an order with status %s is still open',
  async (status) => {
    answer([{ ...order, id: '1', status }]);
    expect(await account.trades()).toMatchObject({ openCount: 1, completedCount: 0 });
  },
);

test('fills of a replaced order and of its replacement are each counted once', async () => {
  const replaced = { ...order, id: '1', filled_qty: '4' };
  const successor = { ...order, id: '2', filled_qty: '3', replaces: '1' };
  // The replacement happens between reading the open and the closed orders.
  answer([
    { ...successor, status: 'partially_filled' },
    { ...replaced, status: 'pending_replace' },
  ]);
  answer([{ ...replaced, status: 'replaced', replaced_at: submittedAt }]);
  const { executions } = await account.trades();
  expect(executions.map(({ orderId, quantity }) => [orderId, quantity])).toEqual([
    ['2', 3],
    ['1', 4],
  ]);
});

test('an order rejected after its acceptance is returned as rejected and listed that day', async () => {
  account.alpaca.rejectNext();
  const stopLossTriggerPrice = 1;
  const { orders } = await account.submit({ limitPrice: 100, stopLossTriggerPrice });
  expect(orders).toMatchObject([{ status: 'Rejected' }, { role: 'stop-loss' }]);
  const { orderId } = orders[0]!;
  expect(await account.trades()).toMatchObject({
    openCount: 0,
    refusedOrders: [{ orderId, symbol: 'AAPL', quantity: 10, role: 'parent' }],
  });
  account.clock.now += 86_400_000;
  expect((await account.trades()).refusedOrders).toEqual([]);
});

test.each([
  ['2026-12-15 23:59:59', '2026-12-16 00:00:00', false],
  ['2026-12-16 00:00:00', '2026-12-16 23:59:59', true],
])('an order that ended at %s in New York is listed at %s: %s', async (ended, read, isListed) => {
  const [endedAt, readAt] = [ended, read].map((time) =>
    etToInstant(time.slice(0, 10), time.slice(11)),
  );
  account.clock.now = readAt!;
  const time = new Date(endedAt!).toISOString();
  answer([]);
  answer([
    { ...order, id: '1', status: 'filled', filled_qty: '10', filled_at: time },
    { ...order, id: '2', status: 'rejected', failed_at: time },
  ]);
  const { executions, completedOrders, refusedOrders = [] } = await account.trades();
  const listed = [executions, completedOrders, refusedOrders].map(({ length }) => length === 1);
  expect(listed).toEqual([isListed, isListed, isListed]);
});

test('an order with status "calculated" counts as filled', async () => {
  await account.submit({ symbol: 'WILD', orderType: 'market' });
  await expect.poll(async () => (await account.trades()).completedCount).toBe(1);
  Object.assign(account.alpaca.orders[0]!, { status: 'calculated' });
  expect(await account.trades()).toMatchObject({
    openCount: 0,
    completedOrders: [{ status: 'Filled' }],
    executions: [{ quantity: 10 }],
  });
});

test('a multi-leg option order is listed as its legs', async () => {
  const leg = { status: 'new', type: 'limit', qty: '1', submitted_at: submittedAt };
  answer([
    {
      id: '1',
      order_class: 'mleg',
      status: 'new',
      submitted_at: submittedAt,
      legs: [
        { id: '2', symbol: 'AAPL261218C00200000', side: 'buy', ...leg },
        { id: '3', symbol: 'AAPL261218C00210000', side: 'sell', ...leg },
      ],
    },
  ]);
  const { openOrders } = await account.trades();
  expect(openOrders).toMatchObject([
    { orderId: '2', action: 'BUY', role: 'parent', parentId: null },
    { orderId: '3', action: 'SELL', role: 'parent', parentId: null },
  ]);
});

test('an order by dollar amount has a notional', async () => {
  answer([{ ...order, id: '1', status: 'new', qty: null, notional: '1000' }]);
  expect((await account.trades()).openOrders).toMatchObject([{ notional: 1000 }]);
});

test.each(['10', '-10'])('a short position with quantity %s is negative', (qty) => {
  const positions = [{ symbol: 'AAPL', side: 'short', qty }];
  expect(convertAccount({ id: '1' }, positions, meta).positions).toMatchObject([{ position: -10 }]);
});

test('a deposit does not count as profit', async () => {
  account.alpaca.deposit(10_000);
  expect(await account.positions()).toMatchObject({ netLiquidation: 110_000, dailyPnL: 0 });
});

test('the daily P&L is null when the deposits of the day are unknown', () => {
  const account = { id: '1', equity: '110000', last_equity: '100000' };
  const unknown = { dailyPnL: null, priorDayNetLiquidation: null };
  expect(convertAccount(account, [], meta)).toMatchObject(unknown);
});
