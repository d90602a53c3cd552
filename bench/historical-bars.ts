/**
 * Time to load a year of 1-minute bars from the cache into the page, and how long the event loop is
 * blocked.
 */
import { listenOnLoopback } from '../app/platform/listening';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createIbConnectionState } from '../app/ib-connection/state';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { timeRequest } from './shared/time-request';

const RUNS = 5;

const dataRoot = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const feed = await startMarketFeedStandIn({ seed: 1 });
// The providers are pointed at the local feed, and the data folder is new and empty, so the first
// request can't find bars from an earlier run. Both must be set before the imports below.
Object.assign(process.env, feed.environment, { QELT_DATA_ROOT: dataRoot });

// The folders are fixed when these modules load.
const { createHttpApplication } = await import('../app/platform/http-application');
const { createMarketDataProviders, createMarketDataRouter, registerMarketDataRoutes } =
  await import('../app/market_data');

/**
 * Failures of a provider are printed, as they would otherwise distort the times without a trace.
 */
const router = createMarketDataRouter({
  providers: createMarketDataProviders(),
  getProviderRuntimeStatus: createIbConnectionState().getStatus,
  onProviderFailure: (provider, message) => console.error(`${provider.label}: ${message}`),
  onProviderSuccess: () => undefined,
});
const { application, httpServer } = createHttpApplication();
registerMarketDataRoutes(application, { router, getTradingPerformanceContext: () => ({}) });
const port = await listenOnLoopback(httpServer, 0);

/**
 * The plus sign stands for a space in a query, so the bar size arrives as "1 min".
 */
const query = 'startDate=2025-01-02&endDate=2025-12-31&barSize=1+min&provider=alpaca';
const url = `http://127.0.0.1:${port}/api/strategy-backtest/historical-bars/AAPL?${query}`;

// This first request also fills the cache for the runs after it, so it must come before them and
// while the feed still runs.
console.log('from the source:', await timeRequest(url));
// With the feed stopped, the following requests can't get their bars from it again; the times are
// those of the cache.
await feed.stop();
for (let run = 1; run <= RUNS; run += 1) console.log('from the cache:', await timeRequest(url));

httpServer.close();
await rm(dataRoot, { recursive: true });
