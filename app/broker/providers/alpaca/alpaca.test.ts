import { inspect } from 'node:util';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Fault } from '../../../../stand-ins/market-feed';
import type { BrokerOrder } from '../../../shared/broker-records';
import {
  makeAccount,
  makeOrder,
  wednesday,
  type TestAccount,
} from '../../../../tests/helpers/alpaca-account';
import type { FailedOutcome } from '../../../shared/api';
import { outcomeOf } from '../../../shared/errors';
import { getBrokerConfig } from '../../config';
import { createProtection } from '../../protection';
import { BrokerRouter, type BrokerChoice } from '../../router';
import { buildOrderBody } from './order-body';

describe('Alpaca trading API', () => {
  let account: TestAccount;
  beforeEach(async () => {
    account = await makeAccount();
  });
  afterEach(() => account.stop());

  const submit = (terms: object) => account.submit(terms);
  const trades = () => account.trades();
  const positions = () => account.positions();
  const describeOrder = ({ role, orderType, status, lmtPrice, auxPrice }: BrokerOrder) =>
    [role, orderType, status, lmtPrice, auxPrice].join(' ');

  test('a bracket lists its exits from submission until the position is closed', async () => {
    const ask = account.quoteOf('WILD').ask;
    const [entry, target] = [ask + 1, ask + 0.03].map((price) => Number(price.toFixed(2)));
    const submitted = await submit({
      symbol: 'WILD',
      limitPrice: entry,
      takeProfitPrice: target,
      stopLoss: { triggerPrice: 1, limitPrice: 0.9 },
    });
    expect(submitted).toMatchObject({
      success: true,
      broker: 'alpaca',
      brokerLabel: 'Alpaca Paper',
      entryLimitPrice: entry,
      takeProfitPrice: target,
      stopLossTriggerPrice: 1,
      stopLossQuantity: 10,
    });
    const [parent, profit, loss] = submitted.orders;
    expect(submitted.orders.map(({ role, type }) => `${role} ${type}`)).toEqual([
      'parent LMT',
      'take-profit LMT',
      'stop-loss STP LMT',
    ]);

    await expect.poll(async () => (await trades()).completedCount).toBe(1);
    const filled = await trades();
    // The stop is held while the take-profit is working, and is listed nevertheless.
    expect(filled.openOrders.map(describeOrder).sort()).toEqual([
      `stop-loss STP LMT Held 0.9 1`,
      `take-profit LMT New ${target} `,
    ]);
    expect(new Set(filled.openOrders.map(({ parentId }) => parentId))).toEqual(
      new Set([parent!.orderId]),
    );
    expect(filled.executions).toMatchObject([
      { orderId: parent!.orderId, symbol: 'WILD', action: 'BUY', quantity: 10, price: ask },
    ]);
    expect(await positions()).toMatchObject({
      success: true,
      count: 1,
      positions: [{ symbol: 'WILD', position: 10, averageCost: ask, account: 'PA3LOCAL0001' }],
      accountId: 'PA3LOCAL0001',
      clockAheadSeconds: 0,
      paper: true,
    });

    while (account.quoteOf('WILD').bid < target!) account.clock.now += 10_000;
    await expect.poll(async () => (await trades()).openOrders).toEqual([]);
    const closed = await trades();
    expect(closed.completedOrders.map(({ orderId }) => orderId)).toEqual([
      parent!.orderId,
      profit!.orderId,
    ]);
    expect(closed.executions).toMatchObject([
      { orderId: parent!.orderId, action: 'BUY' },
      { orderId: profit!.orderId, action: 'SELL', quantity: 10 },
    ]);
    await expect(account.cancel(loss!.orderId)).rejects.toThrow(
      'order is already in "canceled" state',
    );
  });

  const DAY_MS = 86_400_000;

  test('lists a held stop of an earlier day, even behind a full page of newer orders', async () => {
    const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 1 };
    await submit({ orderType: 'market', tif: 'gtc', ...exits });
    await expect.poll(async () => (await trades()).completedCount).toBe(1);
    await submit({ symbol: 'MSFT', limitPrice: 1 });
    const newer = account.alpaca.orders.at(-1)!;
    for (let count = 1; count < 510; count += 1) {
      account.clock.now += 1000;
      account.alpaca.orders.push({ ...newer, id: `${count}`, submittedAt: account.clock.now });
    }
    account.clock.now += 6 * DAY_MS;
    account.alpaca.look();

    account.reopen();
    // The first read goes back months, the second only to the oldest order that still matters.
    for (const read of [await trades(), await trades()]) {
      expect(read.openOrders.map(({ role }) => role).sort()).toEqual(['stop-loss', 'take-profit']);
      expect(read).toMatchObject({ completedOrders: [], executions: [] });
    }
  });

  test('a fill belongs to the day on which it happened, not to that of its order', async () => {
    const quoteAt = (at: number) =>
      account.alpaca.market.quote(account.alpaca.market.find('WILD')!, at);
    const days = [1, 2, 5, 6, 7, 12, 13].map((count) => wednesday + count * DAY_MS);
    const later = days.find((at) => Math.abs(quoteAt(at).bid - quoteAt(wednesday).bid) > 0.5)!;
    const side = quoteAt(later).bid > quoteAt(wednesday).bid ? 'buy' : 'sell';
    const target = (quoteAt(later).bid + quoteAt(wednesday).bid) / 2;
    const terms = { symbol: 'WILD', orderType: 'market', tif: 'gtc', takeProfitPrice: target };
    const { orders } = await submit({ ...terms, side });
    await expect.poll(async () => (await trades()).completedCount).toBe(1);

    account.clock.now = later;
    const exit = [{ orderId: orders[1]!.orderId }];
    await expect.poll(trades).toMatchObject({ completedOrders: exit, executions: exit });
  });

  test('a cancelled order that was partially filled has an execution', async () => {
    const price = Math.ceil(account.quoteOf('WILD').ask) + 1;
    await account.alpaca.stop();
    account = await makeAccount({ startingCash: 1e12 });
    await submit({ symbol: 'WILD', quantity: 1e7, limitPrice: price, tif: 'ioc' });
    await expect.poll(async () => (await trades()).openCount).toBe(0);
    const held = (await positions()).positions[0]!.position;
    expect((await trades()).executions).toMatchObject([{ quantity: held }]);
  });

  test('orders fill on a weekend when the stand-in is always open', async () => {
    await account.alpaca.stop();
    account = await makeAccount({ alwaysOpen: true });
    account.clock.now = Date.parse('2026-12-19T18:30:00Z');
    await submit({ orderType: 'market' });
    await expect.poll(async () => (await trades()).completedCount).toBe(1);
  });

  test.each<[string, Fault | null, object, string]>([
    ['an unknown symbol', null, { symbol: 'NOSUCH' }, 'asset "NOSUCH" not found'],
    [
      'a rate limit',
      { status: 429, body: '{"message":"too many requests."}' },
      {},
      'too many requests.',
    ],
    ['an "error" field', { status: 403, body: '{"error":"forbidden"}' }, {}, 'forbidden'],
    ['a plain-text error', { status: 502, body: 'Bad gateway' }, {}, `Bad gateway`],
    ['an empty error', { status: 500, body: '' }, {}, `Alpaca request failed with HTTP 500`],
    ['a redirect', { status: 302, body: '' }, {}, 'Alpaca request failed with HTTP 302'],
    [
      'the page of a proxy',
      { status: 403, body: '<html>\r\n<head><title>403 Forbidden</title></head></html>' },
      {},
      'Alpaca request failed with HTTP 403: Forbidden',
    ],
    ['a message with markup', { status: 403, body: '{"message":"not<br>now"}' }, {}, 'not now'],
    ['a timeout', 'hang', {}, `Alpaca request timed out: POST /v2/orders`],
    ['a lost response', 'lost answer', {}, `Alpaca request timed out: POST /v2/orders`],
    [
      'the HTML page of a captive portal',
      { status: 200, body: '<html>Welcome</html>' },
      {},
      `Alpaca sent an answer that can't be read: POST /v2/orders`,
    ],
  ])(
    'a submission that fails with %s is not retried and rejects with a clear message',
    async (_case, fault, terms, message) => {
      if (fault) account.alpaca.failNext(fault);
      const failure = expect.objectContaining({ message }) as Error;
      await expect(submit({ orderType: 'market', ...terms })).rejects.toThrow(failure);
      const { openCount, completedCount } = await trades();
      expect(openCount + completedCount).toBe(fault === 'lost answer' ? 1 : 0);
    },
  );

  test.each<[string, object, FailedOutcome, string | null]>([
    ['ALPACA_BUYING_POWER', { quantity: 100_000 }, 'refused', null],
    [
      'ALPACA_STOP_TOO_NEAR',
      { orderType: 'limit', limitPrice: 50, stopLossTriggerPrice: 50 },
      'refused',
      null,
    ],
    ['ALPACA_WASH_TRADE', {}, 'notSent', 'potential wash trade detected. use complex orders'],
    [
      'ALPACA_OPPOSITE_ORDER',
      {},
      'refused',
      'cannot open a long buy while a short sell order is open',
    ],
    [
      'ALPACA_SHARES_TAKEN',
      {},
      'refused',
      'insufficient qty available for order (requested: 10, available: 4)',
    ],
  ])('recognises a refusal for %s', async (code, terms, outcome, message) => {
    if (message) account.alpaca.failNext({ status: 403, body: JSON.stringify({ message }) });
    const error: unknown = await submit({ orderType: 'market', ...terms }).catch(
      (one: unknown) => one,
    );
    expect(error).toMatchObject({ code, outcome });
  });

  test.each<[string, Fault, FailedOutcome]>([
    ['Alpaca has refused', { status: 403, body: '{"message":"halted"}' }, 'refused'],
    ['met the rate limit', { status: 429, body: '{"message":"too many requests."}' }, 'notSent'],
    ['a proxy has refused', { status: 403, body: '<html></html>' }, 'notSent'],
    ['a captive portal has caught', { status: 302, body: '' }, 'notSent'],
    ['met an error of Alpaca’s own', { status: 502, body: 'Bad gateway' }, 'unknown'],
    ['got no answer', 'lost answer', 'unknown'],
  ])('knows what became of an order that %s', async (_case, fault, outcome) => {
    account.alpaca.failNext(fault);
    const error: unknown = await submit({ orderType: 'market' }).catch((one: unknown) => one);
    expect(outcomeOf(error)).toBe(outcome);
  });

  test('an error that quotes the keys shows them neither to the user nor in the log', async () => {
    const body = '{"message":"unknown pair PKLOCALKEY:local-secret"}';
    account.alpaca.failNext({ status: 403, body });
    const logged = inspect(await positions().catch((error: unknown) => error));
    expect(logged).toContain('unknown pair ***:***');
    expect(logged).not.toMatch(/PKLOCALKEY|local-secret/);
  });

  test('an order for one paper account never goes to another', async () => {
    const other = await makeAccount({
      keys: { keyId: 'OTHER', secretKey: 'secret' },
      accountNumber: 'PA3LOCAL0002',
    });
    let { environment } = account.alpaca;
    const router = new BrokerRouter({
      protection: createProtection(),
      providers: { alpaca: account.provider },
      getConfig: () => getBrokerConfig({ BROKER_PROFILE: 'alpaca', ...environment }),
    });
    const send = (meant: BrokerChoice['account']) =>
      router.submitOrder(makeOrder({ orderType: 'market' }).payload, { account: meant }, () => []);
    const { account: shown } = await router.readAccount();
    expect(shown).toMatchObject({ tradingMode: 'paper', accountKey: 'PA3LOCAL0001' });
    await send(shown);

    ({ environment } = other.alpaca);
    await expect(send(shown)).rejects.toMatchObject({
      outcome: 'notSent',
    });
    expect(other.alpaca.orders).toEqual([]);
    await send((await router.readAccount()).trades);
    expect([account, other].map(({ alpaca }) => alpaca.orders.length)).toEqual([1, 1]);
    await other.stop();
  });

  test('accepts an order reply that contains only the id', async () => {
    account.alpaca.failNext({ status: 200, body: '{"id":"7"}' });
    expect((await submit({ limitPrice: 1 })).orders).toMatchObject([{ orderId: '7' }]);
  });

  test.each(['<html>', '{}', ''])(
    'the invalid account reply %j is rejected, not read as an empty account',
    async (body) => {
      account.alpaca.failNext({ status: 200, body });
      await expect(positions()).rejects.toThrow("can't be read");
    },
  );
  test.each(['<html>', '{}', ''])(
    'the invalid orders reply %j is rejected, not read as an empty list',
    async (body) => {
      account.alpaca.failNext({ status: 200, body });
      await expect(trades()).rejects.toThrow("can't be read");
    },
  );

  test('a refused connection is reported with its address', async () => {
    await account.alpaca.stop();
    await expect(positions()).rejects.toThrow("Alpaca can't be reached: connect ECONNREFUSED");
    await expect(submit({ limitPrice: 1 })).rejects.toThrow(/ECONNREFUSED [\d.:]+$/);
  });

  test('live orders need the acknowledgement setting; reads and cancellations do not', async () => {
    const { orders } = await submit({ limitPrice: 1 });
    const live = await account.openAccount({ ALPACA_TRADING_MODE: 'live' });
    const { payload } = makeOrder({ limitPrice: 1 });
    await expect(live.submitOrder(payload)).rejects.toThrow(
      'Alpaca live trading is blocked until ALPACA_LIVE_TRADING_ACK=true is configured.',
    );
    expect(await live.read()).toMatchObject({
      account: { tradingBlock: { code: 'ALPACA_LIVE_BLOCKED' } },
      trades: { openCount: 1, brokerLabel: 'Alpaca Live', paper: false },
    });
    await live.cancelOrder(orders[0]!.orderId);
    const agreed = await account.openAccount({
      ALPACA_TRADING_MODE: 'live',
      ALPACA_LIVE_TRADING_ACK: 'Yes',
    });
    expect(await agreed.submitOrder(payload)).toMatchObject({ success: true });
  });
});

test.each<[object, object]>([
  [
    { symbol: ' brk.b ', orderType: 'market' },
    { symbol: 'BRK.B', type: 'market', side: 'buy' },
  ],
  [
    { limitPrice: 12.3456, side: 'sell' },
    { type: 'limit', limit_price: '12.35', side: 'sell' },
  ],
  [
    { orderType: 'stop', stopPrice: 50 },
    { type: 'stop_limit', limit_price: '50', stop_price: '50' },
  ],
  [{ symbol: 'BRK-B', limitPrice: 9 }, { symbol: 'BRK.B' }],
  [{ limitPrice: 9, tif: 'GTC' }, { time_in_force: 'gtc' }],
  [{ limitPrice: 9, tif: 'soon' }, { time_in_force: 'day' }],
  [{ limitPrice: 9, orderRef: 'r'.repeat(200) }, { client_order_id: 'r'.repeat(128) }],
  // It may be put back several times, and Alpaca takes no id twice.
  [{ limitPrice: 9, orderRef: 'entry-SL' }, { client_order_id: 'entry-SL~00000000' }],
  [{ limitPrice: 9, outsideRth: true }, { extended_hours: true }],
  [
    { orderType: 'market', outsideRth: true, takeProfitPrice: 10 },
    { extended_hours: false, order_class: 'oto', take_profit: { limit_price: '10' } },
  ],
  [
    { limitPrice: 100, takeProfitPercent: 3, stopLossPercent: 2 },
    {
      order_class: 'bracket',
      take_profit: { limit_price: '103' },
      stop_loss: { stop_price: '98', limit_price: '97.95' },
    },
  ],
])('the order %j is sent as %j', (terms, expected) => {
  const body = JSON.parse(JSON.stringify(buildOrderBody(makeOrder(terms).payload, 0))) as object;
  expect(body).toMatchObject({ qty: '10', ...expected });
});

test.each([
  [{ symbol: 'BTC-USD', limitPrice: 9 }, '"BTC-USD" is not a supported stock symbol.'],
  [{ symbol: 'AAPL261218C00200000', limitPrice: 9 }, 'is not a supported stock symbol.'],
  [
    { limitPrice: 9, outsideRth: true, takeProfitPrice: 10 },
    'do not support extended-hours trading.',
  ],
  [{ orderType: 'stop', stopPrice: 9, stopLossPercent: 2 }, 'takes a stop order only without'],
])('the order %j is rejected before it is sent', (terms, text) => {
  expect(() => buildOrderBody(makeOrder(terms).payload, 0)).toThrow(text);
});
