/**
 * 500 symbols with four quotes a second each, sent to two pages. The market and each page run in
 * their own process, the real script reads the market's stream, and this process is the server.
 * `--minutes 10` shows whether memory grows.
 */
import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { createIbConnectionState } from '../app/ib-connection/state';
import type { MarketDataProvider } from '../app/market_data';
import { createScriptStream } from '../app/market_data/providers/script-stream';
import { createEventChannel } from '../app/platform/event-channel';
import { createHttpApplication } from '../app/platform/http-application';
import { listenOnLoopback } from '../app/platform/listening';
import { serveLiveBars } from '../app/server-core/routes/live-socket';
import type { PageReport, PageTask } from './live-stream/page';

const { values } = parseArgs({ options: { minutes: { type: 'string', default: '2' } } });
const SPANS = 5;
/**
 * The run is split into equal parts, each with its own memory reading, so that growth shows: 2
 * minutes give parts of 24 s, 10 minutes parts of 120 s.
 */
const spanMs = (Number(values.minutes) * 60_000) / SPANS;
const PROBE = 'PROBE';
const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
/**
 * Two letters give 676 combinations, of which the first 500 are used: BAA to BTF.
 */
const symbols = letters.flatMap((a) => letters.map((b) => `B${a}${b}`)).slice(0, 500);

const folder = path.join(import.meta.dirname, 'live-stream');
/**
 * A forked process has a message channel to this one. Tasks, orders and reports go through it, and
 * closing it is what tells the child to exit.
 */
const start = (file: string) => fork(path.join(folder, file), { stdio: 'inherit' });
/**
 * Takes the next message only, and one that arrived before the call is lost. So it is called in
 * the same turn of the event loop as the fork or the order that leads to the message.
 */
async function hear<Message>(child: ChildProcess): Promise<Message> {
  const [message] = (await once(child, 'message')) as [Message];
  return message;
}

const market = start('market.ts');
// The market sends its environment once its feed runs. It has to be in place before the import
// below, so that the market data modules load with it.
Object.assign(process.env, await hear<NodeJS.ProcessEnv>(market), { BROKER_PROFILE: 'simulation' });
const {
  createLiveChannel,
  createMarketDataProviders,
  createMarketDataRouter,
  MarketDataStreamManager,
} = await import('../app/market_data');

/** Bars aren't throttled, so they measure the latency through the server. */
const probe: MarketDataProvider = {
  ...createMarketDataProviders().find(({ id }) => id === 'ib')!,
  // Runs the probe's script through the same kind of script stream, with the handlers that the
  // stream manager passes. Everything else is taken over from the provider with the id "ib".
  createRealtimeStream: (handlers) =>
    createScriptStream(
      {
        name: PROBE,
        script: path.join(folder, 'probe.py'),
        sendsBarSize: false,
        prepare: async () => ({ interpreter: 'python3', args: [] }),
        onErrorOutput: (text) => console.error(text),
      },
      handlers,
    ),
};

const nothing = () => undefined;
const router = createMarketDataRouter({
  providers: createMarketDataProviders(),
  getProviderRuntimeStatus: createIbConnectionState().getStatus,
  onProviderFailure: nothing,
  onProviderSuccess: nothing,
});
const { httpServer } = createHttpApplication();
const channel = createEventChannel({ httpServer, isAllowedOrigin: () => true });
let prices = 0;
const streams = new MarketDataStreamManager({
  io: createLiveChannel(channel),
  router: {
    // History goes to the real router unchanged. Only the choice of the live provider differs, and
    // only for the probe's symbol.
    getHistoricalBars: (request, signal) => router.getHistoricalBars(request, signal),
    selectRealtimeProvider: (request) =>
      request.symbol === PROBE
        ? { provider: probe, chain: ['ib'], errors: [] }
        : router.selectRealtimeProvider(request),
  },
  onConnectionError: ({ label }, message) => console.error(`${label}: ${message}`),
  onConnectionClear: nothing,
  // Counts prices for all pages together. The count is set back to 0 when measuring begins.
  onMarketPrice: () => void (prices += 1),
});
serveLiveBars(channel, { streams, router });

const address = `http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}`;
const task: PageTask = { address, symbols, barSize: '1 min', barSeconds: 60, probe: PROBE };
const pages = [start('page.ts'), start('page.ts')];
for (const page of pages) page.send(task);
// Until all pages have subscribed and every symbol has traded.
await wait(10_000);

/**
 * Samples each millisecond, but only between enable and disable, so the ten seconds of subscribing
 * are left out.
 */
const eventLoop = monitorEventLoopDelay({ resolution: 1 });
const megabytes = (bytes: number) => (bytes / 1e6).toFixed(0).padStart(4);
const milliseconds = (value: number) => `${value.toFixed(1)} ms`;
/**
 * This and the start time are the baselines for the processor's share, taken after the warm-up for
 * the same reason.
 */
const cpu = process.cpuUsage();
const startedAt = performance.now();
prices = 0;
// The pages drop what they have counted so far, so their numbers cover about the same time as the
// server's.
for (const page of pages) page.send('begin');
eventLoop.enable();
for (let span = 1; span <= SPANS; span++) {
  // Memory after the last garbage collection.
  let heap = Infinity;
  // Looks at the heap every 200 ms and keeps the lowest value. A single look could fall just
  // before a collection and seem like growth.
  for (const end = performance.now() + spanMs; performance.now() < end; await wait(200)) {
    heap = Math.min(heap, process.memoryUsage().heapUsed);
  }
  const { rss } = process.memoryUsage();
  console.log(`part ${span} of ${SPANS}: heap ${megabytes(heap)} MB, memory ${megabytes(rss)} MB`);
}
eventLoop.disable();

/**
 * The time that really passed, slightly more than the minutes asked for, as each part ends only
 * after its last wait.
 */
const seconds = (performance.now() - startedAt) / 1000;
const { user, system } = process.cpuUsage(cpu);
console.log(`quotes from the script: ${Math.round(prices / seconds)} a second`);
// Processor time is in microseconds: 12 s of it in a run of 120 s is 12,000,000 / 10,000 / 120 =
// 10 %. Work on several threads can bring it above 100 %.
console.log(`processor of the server: ${((user + system) / 1e4 / seconds).toFixed(0)} %`);
/**
 * The histogram counts in nanoseconds, so dividing by a million gives milliseconds. The 100th
 * percentile is the longest delay.
 */
const [middle, p99, most] = [50, 99, 100].map((n) => milliseconds(eventLoop.percentile(n) / 1e6));
console.log(`event-loop delay: middle ${middle}, 99th percentile ${p99}, longest ${most}`);
for (const page of pages) {
  page.send('report');
  const { events, finalBars, wrong, missing, delays } = await hear<PageReport>(page);
  // The page sorts its delays before it sends them, which picking by position relies on: of 200
  // delays, the 99th percentile is at index 198.
  const delay = [0.5, 0.99].map((part) => milliseconds(delays[Math.floor(delays.length * part)]!));
  console.log(
    `page: ${Math.round(events / seconds)} events a second, ${finalBars} final bars, ` +
      `${wrong.length} doubled or late, ${missing.length} missing; ` +
      `from the script's line to the page: middle ${delay[0]}, 99th percentile ${delay[1]}`,
  );
  // At most five examples are printed for each page, doubled or late bars first.
  for (const bar of [...wrong, ...missing].slice(0, 5)) console.log(`  ${bar}`);
}

// The streams end while the market still runs. Then each child loses its channel and exits by
// itself.
streams.shutdown();
for (const child of [market, ...pages]) child.disconnect();
await channel.close();
