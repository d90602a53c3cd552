/** What an account's reading says while it trades, and what it remembers of earlier days. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { makeAccount, type TestAccount } from '../../../../tests/helpers/alpaca-account';

const DAY_MS = 86_400_000;

let account: TestAccount;
beforeEach(async () => {
  account = await makeAccount();
});
afterEach(() => account.stop());

test('positions and fills belong together while an order fills', async () => {
  account.alpaca.setLiquidity(0);
  await account.submit({ quantity: 100, orderType: 'market' });
  let requests = 0;
  // Between any two of the first requests, some shares are filled.
  account.alpaca.failNext({ status: 500, body: '' }, () => {
    requests += 1;
    if (requests < 6) account.fill(10);
    return false;
  });
  const { positions, trades } = await account.read();
  expect(trades.executions[0]!.quantity).toBeGreaterThan(0);
  expect(positions[0]!.position).toBe(trades.executions[0]!.quantity);
});

test('a part of the account that fails leaves the other readable', async () => {
  await account.submit({ limitPrice: 1 });
  for (const [path, read] of [
    ['/v2/positions', { account: { success: false }, trades: { success: true, openCount: 1 } }],
    ['/v2/orders', { account: { success: true, count: 0 }, trades: { success: false } }],
  ] as const) {
    const error = { status: 429, body: '{"message":"too many requests."}' };
    account.alpaca.failNext(error, (request) => request.path === path);
    expect(await (await account.openAccount()).read()).toMatchObject(read);
  }
});

test('a reading names its account, also if that could not be told before', async () => {
  account.reopen();
  account.alpaca.failNext({ status: 503, body: '' });
  const opened = await account.openAccount();
  expect(opened.accountKey).toBeNull();
  const accountKey = 'PA3LOCAL0001';
  expect(await opened.read()).toMatchObject({ account: { accountKey }, trades: { accountKey } });
});

test('an order that is changed at Alpaca keeps its reference, also after a restart', async () => {
  const orderRef = 'strategy:dip:AAPL:2026-12-16T18:30:00.000Z';
  const { orders } = await account.submit({ limitPrice: 100, orderRef, stopLossPercent: 5 });
  let id = String(orders[0]!.orderId);
  for (const limit_price of ['101', '102', '9000']) {
    account.alpaca.look();
    id = account.alpaca.site.replace(id, { limit_price }).id;
  }
  await expect.poll(async () => (await account.trades()).executions).toMatchObject([{ orderRef }]);
  account.clock.now += DAY_MS;
  account.reopen();
  const since = account.clock.now - 2 * DAY_MS;
  expect(await (await account.openAccount()).listFills!(since)).toMatchObject([{ orderRef }]);
});

test('an order that fills over two days counts on each with what it has filled there', async () => {
  account.alpaca.setLiquidity(0);
  await account.submit({ quantity: 100, limitPrice: 900, tif: 'GTC' });
  account.fill(40);
  expect((await account.trades()).executions).toMatchObject([{ quantity: 40, cumQty: 40 }]);

  account.clock.now += DAY_MS;
  const later = account.quoteOf('AAPL').ask;
  for (const reopen of [() => {}, account.reopen]) {
    reopen();
    expect((await account.trades()).executions).toEqual([]);
  }
  account.fill(60);
  const [today, ...others] = (await account.trades()).executions;
  expect(today).toMatchObject({ quantity: 60, cumQty: 100 });
  expect(today!.price).toBeCloseTo(later, 2);
  expect(others).toEqual([]);
  const since = account.clock.now - 2 * DAY_MS;
  expect(await (await account.openAccount()).listFills!(since)).toMatchObject([{ quantity: 100 }]);

  account.reopen();
  const refusal = { status: 403, body: '{"message":"forbidden"}' };
  account.alpaca.failNext(refusal, ({ path }) => path.endsWith('FILL'));
  expect((await account.trades()).executions).toMatchObject([{ quantity: 100 }]);
});

test('an order by amount is for as many shares as its dollars buy', async () => {
  account.alpaca.hold('AAPL', 100, 50);
  account.alpaca.setLiquidity(0);
  const terms = { symbol: 'AAPL', side: 'sell', type: 'market', time_in_force: 'day' };
  account.alpaca.site.submit({ ...terms, notional: '500' });
  const { trades, positions } = await account.read();
  const price = positions[0]!.marketPrice!;
  const [order] = trades.openOrders;
  expect(order).toMatchObject({ notional: 500, filled: 0, remaining: 500 / price });
});
