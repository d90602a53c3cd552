/** Records that the stand-in doesn't produce by itself. */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { makeAccount, wednesday, type TestAccount } from '../../../../tests/helpers/alpaca-account';
import { etToInstant } from '../../../shared/market-time';
import { convertAccount } from './account-snapshot';
import type { AlpacaClient } from './client';
import { createOrderReader } from './daily-trades';

const submittedAt = new Date(wednesday).toISOString();
const order = { symbol: 'AAPL', side: 'buy', type: 'limit', qty: '10', submitted_at: submittedAt };

/** What the app makes of Alpaca's list of orders. */
function readDay(orders: object[], now = wednesday) {
  const request = (({ path, answer }) =>
    Promise.resolve(answer.parse(path === '/v2/orders' ? orders : []))) as AlpacaClient;
  return createOrderReader(request, () => now).readDay([]);
}

test.each(['done_for_day', 'stopped', 'suspended', 'pending_cancel', 'pending_replace'])(
  'an order with status %s is still open',
  async (status) => {
    const day = await readDay([{ ...order, id: '1', status }]);
    expect(day).toMatchObject({ openCount: 1, completedCount: 0 });
  },
);

test('fills of a replaced order and of its replacement are each counted once', async () => {
  const changed = { ...order, updated_at: submittedAt };
  const { executions } = await readDay([
    { ...changed, id: '2', filled_qty: '3', replaces: '1', status: 'partially_filled' },
    { ...changed, id: '1', filled_qty: '4', status: 'replaced', replaced_at: submittedAt },
  ]);
  expect(executions.map(({ orderId, quantity }) => [orderId, quantity])).toEqual([
    ['2', 3],
    ['1', 4],
  ]);
});

test('a changed leg that is listed on its own still belongs to its entry', async () => {
  const leg = { ...order, side: 'sell', type: 'stop' };
  const { openOrders } = await readDay([
    { ...leg, id: '3', status: 'new', replaces: '2' },
    {
      ...order,
      id: '1',
      client_order_id: 'mine',
      status: 'filled',
      legs: [{ ...leg, id: '2', status: 'replaced' }],
    },
  ]);
  expect(openOrders).toMatchObject([
    { orderId: '3', parentId: '1', role: 'stop-loss', orderRef: 'mine-SL' },
  ]);
});

test.each([
  ['2026-12-15 23:59:59', '2026-12-16 00:00:00', false],
  ['2026-12-16 00:00:00', '2026-12-16 23:59:59', true],
])('an order that ended at %s in New York is listed at %s: %s', async (ended, read, isListed) => {
  const [endedAt, readAt] = [ended, read].map((time) =>
    etToInstant(time.slice(0, 10), time.slice(11)),
  );
  const time = new Date(endedAt!).toISOString();
  const { executions, completedOrders, refusedOrders } = await readDay(
    [
      { ...order, id: '1', status: 'filled', filled_qty: '10', filled_at: time },
      { ...order, id: '2', status: 'rejected', failed_at: time },
    ],
    readAt!,
  );
  const listed = [executions, completedOrders, refusedOrders].map(({ length }) => length === 1);
  expect(listed).toEqual([isListed, isListed, isListed]);
});

test('a multi-leg option order is listed as its legs', async () => {
  const leg = { status: 'new', type: 'limit', qty: '1', submitted_at: submittedAt };
  const { openOrders } = await readDay([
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
  expect(openOrders).toMatchObject([
    { orderId: '2', action: 'BUY', role: 'parent', parentId: null },
    { orderId: '3', action: 'SELL', role: 'parent', parentId: null },
  ]);
});

test.each(['10', '-10'])('a short position with quantity %s is negative', (qty) => {
  const positions = [{ symbol: 'AAPL', side: 'short', qty }];
  expect(convertAccount({ id: '1' }, positions).positions).toMatchObject([{ position: -10 }]);
});

test.each(['trading_blocked', 'account_blocked', 'trade_suspended_by_user'])(
  'an account with %s takes no orders',
  (flag) => {
    const tradingBlock = { code: 'ALPACA_ACCOUNT_BLOCKED' };
    expect(convertAccount({ id: '1', [flag]: true }, [])).toMatchObject({ tradingBlock });
    expect(convertAccount({ id: '1', [flag]: false }, [])).not.toHaveProperty('tradingBlock');
  },
);

test('the daily P&L is null when the deposits of the day are unknown', () => {
  const account = { id: '1', equity: '110000', last_equity: '100000' };
  const unknown = { dailyPnL: null, priorDayNetLiquidation: null };
  expect(convertAccount(account, [])).toMatchObject(unknown);
});

describe('in an account', () => {
  let account: TestAccount;
  beforeEach(async () => {
    account = await makeAccount();
  });
  afterEach(() => account.stop());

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

  test('a deposit does not count as profit', async () => {
    account.alpaca.deposit(10_000);
    expect(await account.positions()).toMatchObject({ netLiquidation: 110_000, dailyPnL: 0 });
  });
});
