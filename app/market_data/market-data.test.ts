/** Requests bars through the providers' real scripts from stand-ins of their sources. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../stand-ins/market-feed';
import { findFreePort } from '../../tests/helpers/free-port';
import { createIbConnectionState } from '../ib-connection/state';
import type { MarketDataRouter } from './router';

let feed: MarketFeedStandIn;
let dataRoot: string;
let router: MarketDataRouter;
const failures: string[] = [];

beforeAll(async () => {
  feed = await startMarketFeedStandIn({ seed: 1 });
  dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-market-data-'));
  const env = {
    ...feed.environment,
    QELT_DATA_ROOT: dataRoot,
    BROKER_PROFILE: 'ib',
    IB_PORT: String(await findFreePort()),
  };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  // Imported late, because the data folders are resolved on load.
  const { createMarketDataProviders, createMarketDataRouter } = await import('.');
  router = createMarketDataRouter({
    providers: createMarketDataProviders(),
    getProviderRuntimeStatus: createIbConnectionState().getStatus,
    onProviderFailure: ({ label }, message) => void failures.push(`${label}: ${message}`),
    onProviderSuccess: () => undefined,
  });
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await feed.stop();
  rmSync(dataRoot, { recursive: true });
});

const days = { startDate: '2025-03-03', endDate: '2025-03-04', barSize: '1 day' };
const connectionFailure =
  /^Interactive Brokers: API connection failed at 127\.0\.0\.1:\d+: .*Connect call failed/;

test('falls back to the first source with bars, then reads them from the cache', async () => {
  feed.failNext({ status: 429, body: 'Too Many Requests' });
  const request = { ...days, symbol: 'AAPL' };
  const answer = await router.getHistoricalBars(request);
  expect(answer).toMatchObject({
    success: true,
    count: 2,
    provider: 'alpaca',
    providerLabel: 'Alpaca',
    fallbackChain: ['ib', 'yf', 'alpaca'],
    warnings: [],
    cache: { fetchedDates: ['2025-03-03', '2025-03-04'] },
  });
  expect(failures).toEqual([
    expect.stringMatching(connectionFailure),
    'YF: YF takes no more requests for now (HTTP 429). Try again later.',
  ]);

  feed.failNext({ status: 418, body: 'still waiting for a request' });
  const again = await router.getHistoricalBars({ ...request, provider: 'alpaca' });
  expect(again).toMatchObject({ data: answer.data, cache: { hits: 2, fetched: 0 }, warnings: [] });
  expect((await fetch(feed.url)).status).toBe(418);
});

test('when all sources fail, the warnings list the reason of each', async () => {
  feed.failNext({ status: 200, body: '<html>' });
  feed.failNext({ status: 403, body: '{"message":"forbidden."}' });
  const answer = await router.getHistoricalBars({ ...days, symbol: 'MSFT' });
  expect(answer).toMatchObject({
    success: false,
    error: 'No market data provider could satisfy the request.',
    warnings: [
      expect.stringMatching(connectionFailure),
      "YF: YF sent an answer that can't be read.",
      'Alpaca: forbidden.',
    ],
  });
});
