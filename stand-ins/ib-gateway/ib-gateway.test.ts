import {
  BarSizeSetting,
  EventName,
  IBApi,
  OrderAction,
  OrderType,
  SecType,
  WhatToShow,
  type Contract,
  type Order,
} from '@stoqey/ib';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { startIbGatewayStandIn, type IbGatewayStandIn } from './index';

/**
 * Runs the maintained client library against the stand-in: it reports any extra or missing field.
 */
const contract: Contract = {
  symbol: 'AAPL',
  secType: SecType.STK,
  exchange: 'SMART',
  currency: 'USD',
};
const buy: Order = {
  action: OrderAction.BUY,
  orderType: OrderType.LMT,
  totalQuantity: 100,
  lmtPrice: 99,
  transmit: true,
};

let gateway: IbGatewayStandIn;
let clock: number;
const clients: IBApi[] = [];
let events: { event: string; values: unknown[] }[];

async function connect(clientId: number): Promise<IBApi> {
  const ib = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId });
  clients.push(ib);
  ib.on(EventName.all, ((event: string, values: unknown[]) =>
    events.push({ event, values })) as never);
  // Node throws when an error event has no listener. This one keeps expected rejections from
  // ending the test; the listener above still records them.
  ib.on(EventName.error, () => undefined);
  // The listener is added before connecting so that the event cannot be missed. Tests place orders
  // only after it has arrived.
  const ready = new Promise((resolve) => ib.once(EventName.nextValidId, resolve));
  ib.connect();
  await ready;
  return ib;
}

const valuesOf = (event: EventName) =>
  events.filter((one) => one.event === String(event)).map(({ values }) => values);
/**
 * Leaves out the error object and keeps the pairs of code and request or order id, as in [162, 2].
 */
const errors = () => valuesOf(EventName.error).map(([, code, id]) => [code, id]);

beforeEach(async () => {
  clock = Date.parse('2026-03-02T15:00:00Z');
  gateway = await startIbGatewayStandIn({
    prices: { AAPL: 100 },
    cash: 50_000,
    now: () => clock,
  });
  events = [];
});
afterEach(async () => {
  // Emptying the list with splice keeps clients of this test out of the next one.
  for (const ib of clients.splice(0)) ib.disconnect();
  await gateway.stop();
});

test('sends every message type in the format that the client library parses', async () => {
  gateway.hold('MSFT', 10, 50);
  gateway.setPrice('MSFT', 60);
  gateway.answerFundamentals('report');
  const ib = await connect(1);
  // At a price of 100, the first order fills at its limit of 100, while the second one stays open
  // at 99.
  ib.placeOrder(1, contract, { ...buy, lmtPrice: 100 });
  ib.placeOrder(2, contract, buy);
  ib.reqAllOpenOrders().reqCompletedOrders(false).reqExecutions(3, {});
  ib.reqAccountUpdates(true, 'DU1234567').reqPnL(4, 'DU1234567').reqContractDetails(5, contract);
  ib.reqMktData(6, contract, '', false, false);
  ib.reqRealTimeBars(7, contract, 5, WhatToShow.TRADES, false);
  ib.reqFundamentalData(8, contract, 'ReportSnapshot');
  const [size, show] = [BarSizeSetting.MINUTES_ONE, WhatToShow.TRADES];
  ib.reqHistoricalData(9, contract, '', '300 S', size, show, false, 2, false);
  // Asked last: its answer is taken as the sign that the requests before it have been dealt with.
  ib.reqCurrentTime();
  await vi.waitFor(() => expect(valuesOf(EventName.currentTime)).toHaveLength(1));
  // Five seconds is the length of the requested real-time bar, so this step completes exactly one.
  clock += 5000;
  gateway.setPrice('AAPL', 100);
  await vi.waitFor(() => expect(valuesOf(EventName.realtimeBar)).toHaveLength(1));

  expect(errors()).toEqual([]);
  expect(valuesOf(EventName.openOrder).at(-1)).toMatchObject([
    2,
    { symbol: 'AAPL' },
    { action: 'BUY', lmtPrice: 99, totalQuantity: 100 },
    { status: 'Submitted' },
  ]);
  expect(valuesOf(EventName.completedOrder)).toMatchObject([
    [{ symbol: 'AAPL' }, { filledQuantity: 100 }, { status: 'Filled' }],
  ]);
  expect(valuesOf(EventName.execDetails).at(-1)).toMatchObject([
    3,
    { symbol: 'AAPL' },
    { shares: 100, price: 100, side: 'BOT', orderId: 1 },
  ]);
  // The purchase carries a charge of 1: spread over 100 shares, the cost becomes 100.01, and the
  // cash 50,000 - 10,000 - 1 = 39,999. The 10 held shares were not paid from the cash.
  const positions = valuesOf(EventName.updatePortfolio).slice(0, 2);
  expect(positions.map(([, size, price, , cost]) => [size, price, cost])).toEqual([
    [10, 60, 50],
    [100, 100, 100.01],
  ]);
  expect(valuesOf(EventName.updateAccountValue)).toContainEqual([
    'TotalCashValue',
    '39999.00',
    'USD',
    'DU1234567',
  ]);
  // Five bars of one minute, and the event with which the client library marks the end.
  expect(valuesOf(EventName.historicalData)).toHaveLength(6);
  expect(valuesOf(EventName.contractDetailsEnd)).toEqual([[5]]);
  expect(valuesOf(EventName.fundamentalData)).toHaveLength(1);
});

describe('orders', () => {
  test('belong to the client that placed them', async () => {
    const [first, second] = [await connect(1), await connect(2)];
    first.placeOrder(1, contract, buy);
    // Both clients use order id 1, so an order is identified by client and id together.
    second.placeOrder(1, contract, { ...buy, lmtPrice: 98 });
    await vi.waitFor(() => expect(gateway.orders).toHaveLength(2));
    // Placing an id again changes that client's order instead of adding one. The id 7 in the next
    // line belongs to no order.
    second.placeOrder(1, contract, { ...buy, lmtPrice: 97 });
    second.cancelOrder(7);
    await vi.waitFor(() => expect(errors()).toEqual([[10147, 7]]));
    expect(gateway.orders.map(({ clientId, lmtPrice }) => [clientId, lmtPrice])).toEqual([
      [1, 99],
      [2, 97],
    ]);
  });

  test('wait for the last one of their group, and a filled exit cancels the other', async () => {
    const ib = await connect(1);
    const exit = { ...buy, action: OrderAction.SELL, parentId: 1 };
    // With transmit off, an order is held until a later one of its group is sent with transmit on.
    ib.placeOrder(1, contract, { ...buy, lmtPrice: 100, transmit: false });
    ib.placeOrder(2, contract, { ...exit, lmtPrice: 110, transmit: false });
    await vi.waitFor(() => expect(gateway.orders).toHaveLength(2));
    // At 99 the entry could fill at its limit of 100, but a held order must not trade.
    gateway.setPrice('AAPL', 99);
    expect(gateway.orders.map(({ status }) => status)).toEqual(['Held', 'Held']);

    // Without liquidity, releasing the group fills nothing, so the waiting states can be seen
    // first.
    gateway.setLiquidity(0);
    ib.placeOrder(3, contract, { ...exit, orderType: OrderType.STP, auxPrice: 95 });
    const statuses = () => gateway.orders.map(({ status, filled }) => `${status} ${filled}`);
    const waiting = ['PreSubmitted 0', 'PreSubmitted 0'];
    await vi.waitFor(() => expect(statuses()).toEqual(['Submitted 0', ...waiting]));
    // Only 60 of the 100 shares fill; the exits keep waiting until the entry is complete.
    gateway.setLiquidity(60);
    gateway.setPrice('AAPL', 99);
    expect(statuses()).toEqual(['Submitted 60', ...waiting]);
    // The remaining 40 shares fill. The limit exit at 110 is now working, while the stop still
    // waits for its trigger.
    gateway.setLiquidity(1000);
    gateway.setPrice('AAPL', 99);
    expect(statuses()).toEqual(['Filled 100', 'Submitted 0', 'PreSubmitted 0']);
    // 94 is below the stop at 95, so the stop sells and the other exit is cancelled.
    gateway.setPrice('AAPL', 94);
    expect(statuses()).toEqual(['Filled 100', 'Cancelled 0', 'Filled 100']);
  });

  // The order for 5000 shares would cost 5000 × 99 = 495,000, far above the cash of 50,000.
  test.each([
    ['an unknown symbol', { ...contract, symbol: 'NOPE' }, buy, 200],
    ['a price between two ticks', contract, { ...buy, lmtPrice: 99.005 }, 110],
    ['more than the account can buy', contract, { ...buy, totalQuantity: 5000 }, 201],
    ['a parent that is not there', contract, { ...buy, parentId: 9 }, 135],
  ])('are rejected for %s', async (_, wanted, order, code) => {
    const ib = await connect(1);
    ib.placeOrder(1, wanted, order);
    await vi.waitFor(() => expect(errors()).toEqual([[code, 1]]));
    // A rejected order may stay in the list as Inactive, but in no other state.
    expect(gateway.orders.filter(({ status }) => status !== 'Inactive')).toEqual([]);
  });
});

test('follows exchange hours: day orders and their exits expire at the close', async () => {
  // Replaces the Gateway from beforeEach by one that observes trading hours; afterEach stops the
  // new one.
  await gateway.stop();
  clock = Date.parse('2026-03-02T13:00:00Z'); // a Monday, 8:00 ET
  gateway = await startIbGatewayStandIn({
    prices: { AAPL: 100 },
    alwaysOpen: false,
    now: () => clock,
  });
  const ib = await connect(1);
  const exit = { ...buy, action: OrderAction.SELL, parentId: 1 };
  ib.placeOrder(1, contract, { ...buy, orderType: OrderType.MKT, transmit: false });
  ib.placeOrder(2, contract, { ...exit, lmtPrice: 110, transmit: false });
  // Only the stop is good till cancelled. The other two orders name no duration and are treated as
  // day orders.
  ib.placeOrder(3, contract, { ...exit, orderType: OrderType.STP, auxPrice: 95, tif: 'GTC' });
  const statuses = () => gateway.orders.map(({ status }) => status);
  await vi.waitFor(() => expect(statuses()).toEqual(Array(3).fill('PreSubmitted')));
  // Code 399 comes with an order that remains in place, so it is a notice and not a rejection.
  await vi.waitFor(() => expect(errors()).toContainEqual([399, 1]));

  // 9:30 and 16:00 in New York.
  const [open, close] = ['2026-03-02T14:30:00Z', '2026-03-02T21:00:00Z'].map(Date.parse);
  clock = open!;
  gateway.setPrice('AAPL', 100);
  expect(statuses()).toEqual(['Filled', 'Submitted', 'PreSubmitted']);
  clock = close!;
  // 111 would fill the exit at 110 if it were still open; its cancellation shows that the expiry
  // comes first.
  gateway.setPrice('AAPL', 111);
  expect(statuses()).toEqual(['Filled', 'Cancelled', 'PreSubmitted']);
});

test('rejects a client id in use, and keeps orders across a restart', async () => {
  const ib = await connect(1);
  ib.placeOrder(1, contract, buy);
  await vi.waitFor(() => expect(gateway.orders).toHaveLength(1));
  const twin = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 1 });
  clients.push(twin);
  // The client library reports this refusal as an info event, so the promise listens there and
  // ignores errors.
  const refusal = new Promise((resolve) => {
    twin.on(EventName.info, (_, code) => resolve(code));
    twin.on(EventName.error, () => undefined);
  });
  twin.connect();
  expect(await refusal).toBe(326);

  await gateway.restart();
  await connect(1);
  // Id 1 is taken by the order that survived the restart, so the next free one is 2.
  expect(valuesOf(EventName.nextValidId).at(-1)).toEqual([2]);
});

test('a Gateway that hangs carries out later what clients have sent, even if they have gone', async () => {
  const ib = await connect(1);
  gateway.hang();
  ib.placeOrder(1, contract, buy);
  // Waits until the client has sent the order; disconnecting earlier could lose it.
  await vi.waitFor(() => expect(valuesOf(EventName.sent).at(-1)![0]).toContain('AAPL'));
  ib.disconnect();
  await vi.waitFor(() => expect(gateway.connectedClients()).toEqual([]));
  const other = await startIbGatewayStandIn({ prices: { AAPL: 100 }, accountId: 'U7654321' });
  onTestFinished(() => other.stop());
  await other.logOut();
  // Logging out makes way for the other Gateway, which later logs in on this port.
  await gateway.logOut();
  expect(gateway.orders).toEqual([]);
  gateway.hang(false);
  expect(gateway.orders).toMatchObject([{ status: 'Submitted' }]);
  expect(valuesOf(EventName.openOrder)).toEqual([]);

  // The helper connect still uses gateway.port, so the account it reports shows which Gateway
  // answers there.
  await other.logIn(gateway.port);
  await connect(1);
  expect(valuesOf(EventName.managedAccounts)).toEqual([['DU1234567'], ['U7654321']]);
});

test('a client learns what the user does with its orders in TWS', async () => {
  const ib = await connect(1);
  // Suppresses the closing messages of both lists; the last checks confirm that no end of the open
  // orders arrives.
  gateway.omitEnds('openOrders', 'completedOrders');
  ib.reqAllOpenOrders();
  ib.placeOrder(1, contract, buy);
  await vi.waitFor(() => expect(valuesOf(EventName.openOrder)).toHaveLength(1));
  const order = gateway.orders[0]!;
  gateway.changeManually(order, { lmtPrice: 98 });
  await vi.waitFor(() =>
    expect(valuesOf(EventName.openOrder).at(-1)![2]).toHaveProperty('lmtPrice', 98),
  );
  gateway.cancelManually(order);
  await vi.waitFor(() => expect(errors()).toEqual([[202, 1]]));
  ib.reqCompletedOrders(false);
  ib.reqCurrentTime();
  await vi.waitFor(() => expect(valuesOf(EventName.currentTime)).toHaveLength(1));
  expect(valuesOf(EventName.completedOrder)).toEqual([]);
  expect(valuesOf(EventName.openOrderEnd)).toEqual([]);
});

test('enforces the pacing limits for short bars', async () => {
  const ib = await connect(1);
  const ask = (id: number, duration: string, size = BarSizeSetting.SECONDS_THIRTY) =>
    ib.reqHistoricalData(
      ...([id, contract, '', duration, size, WhatToShow.TRADES] as const),
      ...([false, 2, false] as const),
    );
  // Two identical requests for one-minute bars pass, since the limits apply only below a minute.
  for (const id of [91, 92]) ask(id, '60 S', BarSizeSetting.MINUTES_ONE);
  ask(1, '60 S');
  // Differs from the first one only in its id, so it counts as identical and is refused.
  ask(2, '60 S');
  await vi.waitFor(() => expect(errors()).toEqual([[162, 2]]));
  // Each duration is different, so only the total counts. The refused request 2 is not included:
  // request 1 and the 59 from 3 to 61 make 60, and 62 is one too many. The clock stands still, so
  // none of them expires.
  for (let id = 3; id <= 62; id++) ask(id, `${id * 60} S`);
  await vi.waitFor(() =>
    expect(errors()).toEqual([
      [162, 2],
      [162, 62],
    ]),
  );
});
