import { readFileSync } from 'node:fs';
import { EventName, IBApi } from '@stoqey/ib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type {
  AccountSnapshot,
  BrokerOrder,
  BrokerStatusReport,
  DailyTradesSnapshot,
} from '../app/shared/broker-records';
import { startIbGatewayStandIn, type IbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startServer, type TestServer } from './helpers/server';

const advice =
  '. The request may have reached the broker all the same. Check your position and open orders before you send it again.';
const bracket = {
  symbol: 'AAPL',
  quantity: 100,
  limitPrice: 100,
  orderRef: 'mine',
  tif: 'GTC',
  takeProfitPrice: 110,
  stopLossTriggerPrice: 95,
  stopLossLimitPrice: 94.9,
};

let gateway: IbGatewayStandIn;
let server: TestServer;
/** The last events pushed to the page. */
let shown: { positions?: AccountSnapshot; trades?: DailyTradesSnapshot };

beforeEach(async () => {
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100, MSFT: 200 } });
  server = await startServer({ env: { BROKER_PROFILE: 'ib', IB_PORT: String(gateway.port) } });
  shown = {};
  const page = server.connect();
  page.on('positions-updated', (positions) => (shown.positions = positions as AccountSnapshot));
  page.on('daily-trades-updated', (trades) => (shown.trades = trades as DailyTradesSnapshot));
  await new Promise((resolve) => page.once('test-connection', resolve));
});
afterEach(async () => {
  await server.stop();
  await gateway.stop();
});

async function post(address: string, body: object = {}) {
  return (await server.call(address, { method: 'POST', body })).body;
}
const submit = (order: object) => post('/api/manual-orders', order);
const read = async (address: string) => (await server.call(address)).body;
/** Orders and changes received by the Gateway. */
const countPlaced = () => gateway.received.filter(({ fields }) => fields[0] === '3').length;

/** Waits until this was pushed to the page without a request. */
async function expectShown(expected: object): Promise<void> {
  await vi.waitFor(() => expect(shown).toMatchObject(expected), { interval: 50 });
}

/** Stops the server, whose strategy runner connects to the Gateway when it starts. */
async function freeClientIds(): Promise<void> {
  await server.end();
  await vi.waitFor(() => expect(gateway.connectedClients()).toEqual([]));
}

const statuses = (orders: BrokerOrder[] = []) =>
  orders.map(({ role, status, filled }) => `${role} ${status} ${filled}`);

test('closing a share leaves its foreign listings and options alone', async () => {
  gateway.hold('AAPL in Toronto', 100, 36);
  gateway.hold('AAPL call', 2, 1040.7);
  const account = { broker: 'ib', tradingMode: 'paper' };
  const terms = { symbol: 'AAPL', side: 'sell', orderType: 'market', quantity: null, account };
  expect(await post('/api/position-exits', terms)).toMatchObject({ code: 'NO_POSITION_LEFT' });
  gateway.hold('AAPL', 7, 90);
  await server.call('/api/ib-connection/reconnect', { method: 'POST', body: {} });
  await expect
    .poll(() => post('/api/position-exits', terms))
    .toMatchObject({ outcome: 'sent', order: { summary: { quantity: 7 } } });
  expect(await read('/api/positions')).toMatchObject({
    positions: [
      { position: 100, instrument: { currency: 'CAD' } },
      { position: 2, instrument: { securityType: 'OPT' } },
    ],
  });
});

test('pushes each step of a bracket order to the page', async () => {
  expect(await read('/api/positions')).toMatchObject({
    success: true,
    broker: 'ib',
    tradingMode: 'paper',
    paper: true,
    netLiquidation: 100_000,
  });
  expect(await read('/api/ib-status')).toMatchObject({
    ibApi: { connected: true, status: 'OK', error: null },
    marketData: { connected: true, status: 'ok', routed: 'eligible' },
  });

  gateway.setLiquidity(0);
  expect(await submit(bracket)).toMatchObject({
    success: true,
    message: 'Order routed to Interactive Brokers',
    orderRef: 'mine',
    summary: { takeProfitPrice: 110, stopLossTriggerPrice: 95, stopLossQuantity: 100 },
    brokerResponse: { orders: [{ orderId: 1 }, { orderId: 2 }, { orderId: 3 }] },
  });
  await expectShown({ trades: { broker: 'ib', openCount: 3 } });
  expect(statuses(shown.trades?.openOrders)).toEqual([
    'parent Submitted 0',
    'take-profit PreSubmitted 0',
    'stop-loss PreSubmitted 0',
  ]);

  gateway.setLiquidity(40);
  gateway.setPrice('AAPL', 100);
  gateway.setLiquidity(0);
  await expectShown({
    positions: { positions: [{ symbol: 'AAPL', position: 40 }] },
    trades: { openOrders: [{ filled: 40, remaining: 60 }, {}, {}] },
  });

  expect(await post('/api/orders/3/modify', { price: 96, quantity: 90 })).toMatchObject({
    success: true,
    broker: 'ib',
    order: { auxPrice: 96, lmtPrice: 94.9 },
  });
  await expectShown({ trades: { openOrders: [{}, {}, { auxPrice: 96, totalQuantity: 90 }] } });

  expect(await post('/api/orders/%202%20/cancel')).toMatchObject({ success: true, orderId: 2 });
  await expectShown({ trades: { openCount: 2, completedOrders: [{ status: 'Cancelled' }] } });

  gateway.setLiquidity(Infinity);
  gateway.setPrice('AAPL', 100);
  await expectShown({ positions: { positions: [{ position: 100 }] }, trades: { openCount: 1 } });
  expect(countPlaced()).toBe(4);

  gateway.refuseNow('mine-SL', { code: 201, text: 'No stop today.' });
  const refusedOrders = [{ symbol: 'AAPL', role: 'stop-loss', reason: 'No stop today.' }];
  await expectShown({ trades: { openCount: 0, refusedOrders } });
});

test("returns IB's reason for a rejection, and keeps the connection's status", async () => {
  expect(await submit({ ...bracket, quantity: 50_000 })).toMatchObject({
    success: false,
    error: expect.stringContaining('too little buying power') as string,
  });
  expect(await post('/api/orders/-77/cancel')).toMatchObject({
    success: false,
    error: 'Order -77 is not open any more.',
  });
  const ofAlpaca = '61e69015-8549-4bfd-b9c3-01e75843f47d';
  for (const orderId of [ofAlpaca, '1x', '1.0', '+1', '-']) {
    const refused = { success: false, error: 'Invalid IB order ID.' };
    expect(await post(`/api/orders/${orderId}/cancel`)).toEqual(refused);
    expect(await post(`/api/orders/${orderId}/modify`, { price: 1 })).toEqual(refused);
  }
  gateway.setReadOnly();
  // At first, the reply may be that of an earlier read, which is still under way.
  await expect
    .poll(() => read('/api/orders/daily-trades'))
    .toMatchObject({
      success: false,
      error: expect.stringContaining('clear Read-Only API') as string,
    });
  expect(await read('/api/ib-status')).toMatchObject({ ibApi: { connected: true, error: null } });
  expect(gateway.orders.filter(({ filled }) => filled > 0)).toEqual([]);
});

test('continues after a restart of the Gateway, and sends no order twice', async () => {
  await read('/api/positions');
  gateway.fallSilent();
  const order = submit({ symbol: 'AAPL', quantity: 5, limitPrice: 90 });
  await vi.waitFor(() => expect(countPlaced()).toBe(1));
  const restarted = gateway.restart(1_500);
  const { error } = (await order) as { error: string };
  expect(error.endsWith(advice)).toBe(true);
  expect(await read('/api/ib-status')).toMatchObject({
    ibApi: { connected: false, status: 'Disconnected from IB' },
    marketData: { status: 'disconnected', routed: 'skipped' },
  });
  const { providers } = (await read('/api/broker-status')) as BrokerStatusReport;
  expect(providers.find(({ id }) => id === 'ib')).toMatchObject({
    available: true,
    operational: false,
    status: 'disconnected',
  });
  await restarted;
  gateway.fallSilent(false);

  await expect
    .poll(() => read('/api/orders/daily-trades'))
    .toMatchObject({ openCount: 1, openOrders: [{ symbol: 'AAPL', totalQuantity: 5 }] });
  expect(await read('/api/ib-status')).toMatchObject({ ibApi: { connected: true } });
  gateway.setPrice('AAPL', 90);
  await expectShown({ positions: { positions: [{ symbol: 'AAPL', position: 5 }] } });
  expect(countPlaced()).toBe(1);
});

test('reports a client id used by another program, and uses it once it is free', async () => {
  await freeClientIds();
  const holder = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 910 });
  const ready = new Promise((resolve) => holder.once(EventName.nextValidId, resolve));
  holder.connect();
  await ready;
  await server.restart();
  const taken = expect.stringContaining('client id is already in use') as string;
  expect(await read('/api/orders')).toMatchObject({ success: false, error: taken });
  expect(await read('/api/ib-status')).toMatchObject({ ibApi: { connected: false, error: taken } });
  holder.disconnect();
  expect(await post('/api/ib-connection/reconnect')).toMatchObject({
    success: true,
    message: 'IB connection runtime reset.',
  });
  await expect.poll(() => read('/api/orders')).toMatchObject({ success: true, openCount: 0 });
});

test('detects and saves the port if none is set, and streams its live prices, also after an outage', async () => {
  await freeClientIds();
  const own = await startServer({
    env: { BROKER_PROFILE: 'ib', IB_PORT_DEFAULT: String(gateway.port) },
  });
  try {
    const page = own.connect();
    const tick = new Promise((resolve) => page.once('live-tick', resolve));
    const request = { symbol: 'AAPL', barSize: '1 min' };
    expect(await page.emitWithAck('subscribe-live-bars', request)).toMatchObject({
      success: true,
      provider: 'ib',
    });
    expect(await tick).toMatchObject({ symbol: 'AAPL', provider: 'ib' });
    expect(readFileSync(own.settingsFile, 'utf8')).toContain(`IB_PORT=${gateway.port}`);
    expect((await own.call('/api/positions')).body).toMatchObject({ success: true, paper: true });

    let provider: string | null | undefined;
    page.on('live-bar-status', (status) => ({ provider } = status));
    await gateway.logOut();
    await expect.poll(() => provider).toBe('yf');
    await gateway.logIn();
    await expect
      .poll(async () => (await own.call('/api/positions')).body)
      .toMatchObject({ success: true });
    await expect.poll(() => provider).toBe('ib');
  } finally {
    await own.stop();
  }
});
