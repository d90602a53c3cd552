import { expect, test, vi } from 'vitest';
import { etDateOf } from '../app/shared/market-time';
import { startIbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startServer, type TestServer } from './helpers/server';

const post = (server: TestServer, address: string, body: object = {}) =>
  server.call(address, { method: 'POST', body });

test('a trade of the simulation is in the reports immediately, and after a restart', async () => {
  const server = await startServer({ env: { SIM_COMMISSION_PER_SHARE: '0.01' } });
  try {
    for (const [side, capturedPrice] of [
      ['buy', 10],
      ['sell', 12],
    ]) {
      const order = { symbol: 'AAPL', side, orderType: 'market', quantity: 100, capturedPrice };
      expect(await post(server, '/api/manual-orders', order)).toMatchObject({ status: 200 });
    }
    const month = {
      status: 200,
      body: {
        broker: 'simulation',
        brokerLabel: 'Simulation Demo',
        totals: { netPnl: 198, grossPnl: 200, commissions: -2, winRate: 100 },
      },
    };
    expect(await server.call('/api/trading-performance/monthly')).toMatchObject(month);
    await server.restart();
    expect(await server.call('/api/trading-performance/monthly')).toMatchObject(month);
  } finally {
    await server.stop();
  }
});

test('fetches each fill from Interactive Brokers once', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  const env = { BROKER_PROFILE: 'ib', IB_PORT: String(gateway.port) };
  const server = await startServer({ env });
  try {
    const order = { symbol: 'AAPL', side: 'buy', quantity: 5, limitPrice: 101 };
    expect(await post(server, '/api/manual-orders', order)).toMatchObject({ status: 200 });
    await vi.waitFor(async () =>
      expect(await server.call('/api/orders/daily-trades')).toMatchObject({
        body: { executions: [{ quantity: 5 }] },
      }),
    );
    for (const upserted of [1, 1]) {
      expect(await post(server, '/api/trading-performance/sync')).toMatchObject({
        status: 200,
        body: { success: true, broker: 'ib', upserted, total: 1 },
      });
    }
    expect(await server.call('/api/trading-performance/summary')).toMatchObject({
      body: {
        date: etDateOf(Date.now()),
        warnings: [],
        sync: { reason: 'recent_sync_attempt' },
        trades: [{ symbol: 'AAPL', side: 'BUY', quantity: 5, price: 100, realizedPnl: 0 }],
      },
    });
  } finally {
    await server.stop();
    await gateway.stop();
  }
});
