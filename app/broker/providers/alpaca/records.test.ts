/** Answers that the stand-in doesn't give by itself. */
import { afterEach, beforeEach, expect, test } from 'vitest';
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

test.each(['done_for_day', 'stopped', 'suspended'] as const)(
  'an order that is %s still works',
  async (status) => {
    const { orders } = await account.submit({ limitPrice: 100 });
    const record = account.alpaca.orders.find(({ id }) => id === orders[0]!.orderId)!;
    Object.assign(record, { status });
    expect(await account.trades()).toMatchObject({ openCount: 1, completedCount: 0 });
  },
);

test('an order that is rejected after it was accepted is told as such, and listed', async () => {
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

test('an order whose settlement is still calculated is filled', async () => {
  await account.submit({ symbol: 'WILD', orderType: 'market' });
  await expect.poll(async () => (await account.trades()).completedCount).toBe(1);
  Object.assign(account.alpaca.orders[0]!, { status: 'calculated' });
  expect(await account.trades()).toMatchObject({
    openCount: 0,
    completedOrders: [{ status: 'Filled' }],
    executions: [{ quantity: 10 }],
  });
});

test('an order of several option legs counts as its legs', async () => {
  const leg = { status: 'new', type: 'limit', qty: '1', submitted_at: submittedAt };
  answer([
    {
      ...{ id: '1', order_class: 'mleg', status: 'new', submitted_at: submittedAt },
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

test('an order by amount tells its dollars', async () => {
  const order = { id: '1', symbol: 'AAPL', side: 'buy', type: 'market', status: 'new' };
  answer([{ ...order, notional: '1000', submitted_at: submittedAt }]);
  expect((await account.trades()).openOrders).toMatchObject([{ notional: 1000 }]);
});

test('a deposit is no profit', async () => {
  account.alpaca.deposit(10_000);
  expect(await account.positions()).toMatchObject({ netLiquidation: 110_000, dailyPnL: 0 });
});

test('without the deposits of the day its result is unknown', () => {
  const account = { id: '1', equity: '110000', last_equity: '100000' };
  const meta = readBrokerMeta('alpaca', getBrokerConfig({}));
  const unknown = { dailyPnL: null, priorDayNetLiquidation: null };
  expect(convertAccount(account, [], meta)).toMatchObject(unknown);
});
