import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isProcessAlive } from './helpers/is-process-alive';
import { demoAccount } from '../stand-ins/cloud';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../stand-ins/market-feed';
import { startKeychain } from './helpers/keychain';
import { startServer, type TestServer } from './helpers/server';
import { testWithKeychain } from './helpers/test-tools';

const minuteBars = { symbol: 'AAPL', barSize: '1 min' };
const days = 'startDate=2025-03-03&endDate=2025-03-04&barSize=1+day';
const SECRET = 'ALPACA_API_SECRET_KEY';

let feed: MarketFeedStandIn;
let server: TestServer;
beforeAll(async () => {
  feed = await startMarketFeedStandIn({ seed: 1 });
  server = await startServer({ env: feed.environment });
});
afterAll(async () => {
  await server.stop();
  await feed.stop();
});

test('without a token, only the health check and public routes respond', async () => {
  const nobody = { headers: {} };
  for (const address of ['/api/health', '/api/telemetry/config', '/api/market-status']) {
    expect((await server.call(address, nobody)).status, address).toBe(200);
  }
  const refusal = { success: false, error: 'Authentication required.' };
  for (const address of ['/api/settings', '/API/Settings', '/api/auth/me', '/api/none']) {
    expect(await server.call(address, nobody), address).toEqual({ status: 401, body: refusal });
  }
  const forged = { headers: { Authorization: 'Bearer forged' } };
  expect(await server.call('/api/settings', forged)).toEqual({
    status: 401,
    body: { success: false, error: 'Invalid or expired authentication token.' },
  });
  const ofSite = { headers: { Origin: 'https://site.example' } };
  expect(await server.call('/api/health', ofSite)).toMatchObject({ status: 403 });
});

test('returns the signed-in user', async () => {
  expect(await server.call('/api/auth/me')).toEqual({
    status: 200,
    body: {
      success: true,
      user: {
        uid: expect.any(String) as string,
        email: demoAccount.email,
        displayName: demoAccount.name,
        photoURL: null,
        provider: 'google.com',
        emailVerified: true,
      },
    },
  });
});

testWithKeychain(
  'saved settings survive a restart, and no file or reply contains the secret',
  async () => {
    const keychain = await startKeychain();
    const own = await startServer({ env: keychain.env });
    try {
      const values = { SIM_SLIPPAGE_BPS: '7', [SECRET]: 'hunter2-secret' };
      const replies = [await own.call('/api/settings', { method: 'PUT', body: { values } })];
      await own.restart();
      replies.push(await own.call('/api/settings'));

      const shown = { value: '••••••••', effectiveValue: '••••••••', isSaved: true };
      expect(replies[1]).toMatchObject({
        status: 200,
        body: {
          fields: expect.arrayContaining([
            expect.objectContaining({ key: 'SIM_SLIPPAGE_BPS', effectiveValue: '7' }),
            expect.objectContaining({ key: SECRET, ...shown }),
          ]) as unknown[],
        },
      });
      const written = readdirSync(own.folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'latin1'));
      expect(written.join('\n')).toContain('SIM_SLIPPAGE_BPS=7');
      const output = [...written, JSON.stringify(replies), own.getOutput()].join('\n');
      expect(output).not.toContain('hunter2');
    } finally {
      await own.stop();
      await keychain.stop();
    }
  },
);

test('historical and live prices reach the page', async () => {
  const nobody = { headers: {} };
  expect(
    await server.call(`/api/strategy-backtest/historical-bars/AAPL?${days}`, nobody),
  ).toMatchObject({ status: 200, body: { success: true, count: 2, provider: 'yf' } });
  expect(await server.call('/api/market-data/providers')).toMatchObject({
    status: 200,
    body: { success: true, profile: 'yf' },
  });

  const page = server.connect();
  const tick = new Promise((resolve) => page.once('live-tick', resolve));
  const reply = await page.emitWithAck('subscribe-live-bars', minuteBars);
  expect(reply).toMatchObject({ success: true, provider: 'yf', fallbackChain: ['yf'] });
  expect(await tick).toMatchObject({
    symbol: 'AAPL',
    tick: { last_price: expect.any(Number) as number },
  });
});

test('stopping the server ends the helpers of streams and running requests', async () => {
  // Logs the processes that the server starts.
  const runner = path.join(server.folder, 'python');
  const started = path.join(server.folder, 'started');
  writeFileSync(runner, `#!/bin/sh\necho $$ >> '${started}'\nexec python3 "$@"\n`, { mode: 0o700 });
  const own = await startServer({ env: { ...feed.environment, QELT_PYTHON_RUNNER: runner } });
  const readStarted = () => readFileSync(started, 'utf8').trim().split('\n').map(Number);
  try {
    const page = own.connect();
    await page.emitWithAck('subscribe-live-bars', minuteBars);
    feed.failNext('hang');
    own.call('/api/strategy-backtest/historical-bars/MSFT?' + days).catch(() => 'never answered');
    await vi.waitFor(() => expect(readStarted().filter(isProcessAlive)).toHaveLength(2));

    expect(await own.end('SIGTERM')).toBe(0);
    await vi.waitFor(() => expect(readStarted().filter(isProcessAlive)).toEqual([]));
  } finally {
    await own.stop();
  }
});

test('starts without any configuration, and reports what is missing', async () => {
  const bare = await startServer({ env: { FIREBASE_PROJECT_ID: '', BROKER_PROFILE: '' } });
  try {
    expect(await bare.call('/api/settings')).toEqual({
      status: 503,
      body: {
        success: false,
        error: 'Firebase authentication is not configured on this app server.',
      },
    });
    expect(await bare.call('/api/market-status')).toMatchObject({ status: 200 });
    const bars = `/api/strategy-backtest/historical-bars/AAPL?${days}&provider=alpaca`;
    expect(await bare.call(bars)).toMatchObject({
      status: 409,
      body: { success: false, error: expect.stringContaining('Alpaca') as string },
    });
  } finally {
    await bare.stop();
  }
});

test.each([
  [{ IB_PORT: '4002abc' }, 'Error: IB_PORT must be an integer port between 1 and 65535.'],
  [
    { FIREBASE_AUTH_BYPASS: '1', NIMBREL_IS_PACKAGED: '1' },
    'Error: FIREBASE_AUTH_BYPASS is not allowed in packaged builds.',
  ],
])('with %j it doesn’t start', async (env, reason) => {
  await expect(startServer({ env })).rejects.toThrow(reason);
});
