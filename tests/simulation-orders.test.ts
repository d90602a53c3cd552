import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AccountSnapshot, DailyTradesSnapshot } from '../app/shared/broker-records';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../stand-ins/market-feed';
import { startServer, type TestServer } from './helpers/server';

let feed: MarketFeedStandIn;
let server: TestServer;
beforeAll(async () => {
  feed = await startMarketFeedStandIn({ seed: 1 });
  server = await startServer({ env: { ...feed.environment, SIM_COMMISSION_PER_SHARE: '0.01' } });
});
afterAll(async () => {
  await server.stop();
  await feed.stop();
});

const post = (address: string, body: object) => server.call(address, { method: 'POST', body });

test('an open order fills at a live price, although no page shows its symbol', async () => {
  const page = server.connect();
  await new Promise((resolve) => page.once('test-connection', resolve));
  // Any price will do. Pairs trade at any hour.
  const order = { symbol: 'ETH-USD', side: 'sell', quantity: 10, limitPrice: 0.01 };
  expect(await post('/api/manual-orders', order)).toMatchObject({
    status: 200,
    body: { success: true, brokerResponse: { orders: [{ status: 'Submitted' }] } },
  });
  const filled = new Promise<DailyTradesSnapshot>((resolve) =>
    page.on('daily-trades-updated', (trades) => {
      if (trades.success && trades.executions.length > 0) resolve(trades);
    }),
  );
  const { executions } = await filled;
  expect(executions).toMatchObject([{ action: 'SELL', quantity: 10, commission: 0.1 }]);
  const [fill] = executions as [(typeof executions)[number]];

  const account = (await server.call('/api/positions')).body as AccountSnapshot;
  expect(account).toMatchObject({ broker: 'simulation', positions: [{ position: -10 }] });
  expect(account.cashBalance).toBeCloseTo(100_000 + 10 * fill.price - 0.1, 2);
  expect(await server.call('/api/simulation-broker/history?symbol=ETH-USD')).toMatchObject({
    status: 200,
    body: { success: true, broker: 'simulation', trades: [{ symbol: 'ETH-USD', quantity: -10 }] },
  });
});

test('a server killed during a save restarts with the previous account', async () => {
  // Kills the server when part of the account was written, and passes on only that part.
  const runner = path.join(server.folder, 'python');
  const trap = path.join(server.folder, 'trap');
  const script = `#!/bin/sh
case "$*" in *save-state*) if [ -e '${trap}' ]; then
  head -c 100 > '${trap}'
  kill -9 $PPID
  exec python3 "$@" < '${trap}'
fi;; esac
exec python3 "$@"
`;
  writeFileSync(runner, script, { mode: 0o700 });
  const own = await startServer({ env: { QELT_PYTHON_RUNNER: runner } });
  const change = (name: string, body: object) =>
    own.call(`/api/simulation-broker/${name}`, { method: 'POST', body });
  try {
    const positions = [{ symbol: 'AAPL', quantity: 1, averageCost: 10, marketPrice: 11 }];
    expect(await change('import-portfolio', { positions })).toMatchObject({ status: 200 });
    const before = await own.call('/api/simulation-broker/state');

    writeFileSync(trap, '');
    await expect(change('set-cash', { cashBalance: 7 })).rejects.toThrow();
    expect(readFileSync(trap, 'utf8')).toHaveLength(100);
    rmSync(trap);
    await own.restart();
    expect(await own.call('/api/simulation-broker/state')).toEqual(before);
    expect(await change('set-cash', { cashBalance: 7 })).toMatchObject({
      body: { cashBalance: 7, count: 1 },
    });
  } finally {
    rmSync(trap, { force: true });
    await own.stop();
  }
});
