import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAlpacaStandIn, type AlpacaStandIn } from '../stand-ins/alpaca';
import type { SubmittedOrder } from '../app/shared/broker-records';
import type { ManualOrderReply } from '../app/shared/manual-orders';
import { startServer, type TestServer } from './helpers/server';
import { stopLater } from './helpers/stop-later';

let alpaca: AlpacaStandIn;
let server: TestServer;
beforeAll(async () => {
  alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  server = await startServer({ env: { ...alpaca.environment, BROKER_PROFILE: 'alpaca' } });
});
afterAll(async () => {
  await server.stop();
  await alpaca.stop();
});

test('submits an order and pushes it to every page', async () => {
  const page = server.connect();
  await new Promise((resolve) => page.once('test-connection', resolve));
  // Both listeners are attached before the order is posted. With once, an event that is emitted
  // earlier would be missed and the await would hang.
  const positions = new Promise((resolve) => page.once('positions-updated', resolve));
  const trades = new Promise((resolve) => page.once('daily-trades-updated', resolve));

  const order = { symbol: 'AAPL', quantity: 10, limitPrice: 1.5, orderRef: 'mine' };
  const reply = await server.call('/api/manual-orders', {
    method: 'POST',
    body: { ...order, takeProfitPercent: 10, stopLossPercent: 10 },
  });
  expect(reply).toMatchObject({
    status: 200,
    body: { success: true, message: 'Order routed to Alpaca Paper', orderRef: 'mine' },
  });
  expect(await positions).toMatchObject({ broker: 'alpaca', positions: [], cashBalance: 100_000 });
  // One request leads to three open orders: the entry, and the two exits that the percentages ask
  // for.
  expect(await trades).toMatchObject({
    openCount: 3,
    openOrders: [{ orderRef: 'mine' }, { role: 'take-profit' }, { role: 'stop-loss' }],
  });

  const [{ orderId }] = (reply.body as ManualOrderReply).brokerResponse.orders as [SubmittedOrder];
  const cancelled = await server.call(`/api/orders/${orderId}/cancel`, { method: 'POST' });
  expect(cancelled).toMatchObject({ status: 200, body: { success: true, broker: 'alpaca' } });
  // The list is polled, since a successful reply to the cancellation doesn't prove that all three
  // orders have already left it.
  await expect
    .poll(async () => (await server.call('/api/orders/daily-trades')).body)
    .toMatchObject({ openCount: 0 });
});

test('returns the reason of a rejected order, and logs no API key', async () => {
  const order = { symbol: 'NOSUCH', quantity: 10, limitPrice: 1000 };
  expect(await server.call('/api/manual-orders', { method: 'POST', body: order })).toEqual({
    status: 502,
    body: { success: false, error: 'asset "NOSUCH" not found', outcome: 'refused' },
  });
  expect(server.getOutput()).toContain('asset "NOSUCH" not found');
  expect(server.getOutput()).not.toContain(alpaca.environment.ALPACA_API_SECRET_KEY);
});

test('names what was bought while the page showed another account', async () => {
  // This server gets no BROKER_PROFILE, which is why the reads below name the broker in the query.
  const other = stopLater(await startServer({ env: alpaca.environment }));
  const page = other.connect();
  await new Promise((resolve) => page.once('test-connection', resolve));
  const read = async () => (await other.call('/api/orders/daily-trades?broker=alpaca')).body;
  // Reading before the purchase shows that the list starts empty, so the entry found later comes
  // from the order below.
  expect(await read()).toMatchObject({ missedChanges: [] });
  const order = { symbol: 'AAPL', side: 'buy', qty: '5', type: 'market', time_in_force: 'day' };
  alpaca.site.submit(order);
  await expect.poll(read).toMatchObject({ missedChanges: [{ symbol: 'AAPL', after: 5 }] });
});
