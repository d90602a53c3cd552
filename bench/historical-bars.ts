/**
 * Time to load a year of 1-minute bars from the cache into the page, and how long the event loop is
 * blocked.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { Worker } from 'node:worker_threads';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';

const RUNS = 5;

const dataRoot = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const feed = await startMarketFeedStandIn({ seed: 1 });
Object.assign(process.env, feed.environment, { QELT_DATA_ROOT: dataRoot });

// The folders are fixed when these modules load.
const { createHttpApplication } = await import('../app/platform/http-application');
const { createMarketDataProviders, createMarketDataRouter, registerMarketDataRoutes } =
  await import('../app/market_data');

const router = createMarketDataRouter({
  providers: createMarketDataProviders(),
  getProviderRuntimeStatus: () => ({
    available: true,
    blocked: false,
    status: 'ok',
    error: null,
    errorAt: null,
  }),
  onProviderFailure: (provider, message) => console.error(`${provider.label}: ${message}`),
  onProviderSuccess: () => undefined,
});
const { application, httpServer } = createHttpApplication();
registerMarketDataRoutes(application, { router, getTradingPerformanceContext: () => ({}) });
await new Promise<void>((resolve) => httpServer.listen(0, '127.0.0.1', resolve));
const { port } = httpServer.address() as AddressInfo;

/**
 * Sends the request from another thread, so that reading the response doesn't load the server's
 * thread.
 */
async function ask(): Promise<{ status: number; bytes: number; bars: number }> {
  const query = 'startDate=2025-01-02&endDate=2025-12-31&barSize=1+min&provider=alpaca';
  const url = `http://127.0.0.1:${port}/api/strategy-backtest/historical-bars/AAPL?${query}`;
  const client = new Worker(
    `const { parentPort, workerData } = require('node:worker_threads');
     fetch(workerData).then(async (reply) => {
       const text = await reply.text();
       parentPort.postMessage({
         status: reply.status, bytes: text.length, bars: JSON.parse(text).count,
       });
     });`,
    { eval: true, workerData: url },
  );
  return new Promise((resolve, reject) => client.once('message', resolve).once('error', reject));
}

let start = performance.now();
const first = await ask();
console.log(`from the source: ${Math.round(performance.now() - start)} ms`, first);
await feed.stop();

for (let run = 1; run <= RUNS; run += 1) {
  const delay = monitorEventLoopDelay({ resolution: 5 });
  delay.enable();
  start = performance.now();
  const { status, bars } = await ask();
  const totalMs = Math.round(performance.now() - start);
  delay.disable();
  const heldMs = Math.round(delay.max / 1e6);
  console.log(`from the cache: ${bars} bars in ${totalMs} ms, held for ${heldMs} ms (${status})`);
}

httpServer.close();
await rm(dataRoot, { recursive: true });
