/** From a provider's socket through its script, the server and the event channel to a page. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { io, type Socket } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startIbGatewayStandIn } from '../../../stand-ins/ib-gateway';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../../stand-ins/market-feed';
import { createIbConnectionState, followMarketData } from '../../ib-connection/state';
import { createEventChannel, type EventChannel } from '../../platform/event-channel';
import { serveLiveBars } from '../../server-core/routes/live-socket';
import type { PageToServerEvents, ServerToPageEvents } from '../../shared/event-channel';
import type { LiveBarEvent } from '../../shared/live-bars';
import { createMarketDataProviders } from '../providers';
import { MarketDataRouter } from '../router';
import { MarketDataStreamManager } from './stream-manager';

const bar = { symbol: 'AAPL', barSize: '1 min' };

let folder: string;
/** A Wednesday at 13:30:50 in New York; the market's clock moves only when a test moves it. */
let time: number;
let feed: MarketFeedStandIn;
let channel: EventChannel;
let manager: MarketDataStreamManager;
let page: Socket<ServerToPageEvents, PageToServerEvents>;
let statuses: string[];
let bars: LiveBarEvent[];
/** The minutes of the final ones. */
let finals: string[];
/** The times of their trades. */
let ticks: number[];

beforeEach(async () => {
  for (const method of ['info', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => undefined);
  }
  [statuses, bars, finals, ticks] = [[], [], [], []];
  time = Date.parse('2026-12-16T18:30:50Z');
  feed = await startMarketFeedStandIn({
    now: () => time,
    updatesPerSecond: 100,
    alwaysOpen: true,
  });
  folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-live-'));
  const python = path.join(folder, 'python');
  // Probing would block the test for a second start of Python, under a limit of its own.
  const skipProbe = 'case "$*" in *--probe) exit 0;; esac';
  // The wrapper runs in place of the interpreter and notes its process id. `exec` replaces the
  // shell without changing that id, so the `pid` file names Python itself and the test that kills
  // the helper hits the right process. A probe exits before the id is written.
  await writeFile(
    python,
    `#!/bin/sh\n${skipProbe}\necho $$ > '${folder}/pid'\nexec python3 "$@"\n`,
  );
  await chmod(python, 0o755);
  vi.stubEnv('BROKER_PROFILE', 'simulation');
  // With 0, `Throttle` sends each tick at once, as `passTime` waits for a trade of each second.
  // The manager reads the setting in its constructor, so it must be stubbed before that.
  vi.stubEnv('MARKET_DATA_LIVE_TICK_EMIT_INTERVAL_MS', '0');
  vi.stubEnv('YAHOO_FINANCE_PYTHON', python);
  vi.stubEnv('YAHOO_FINANCE_WS_URL', feed.environment.YAHOO_FINANCE_WS_URL);

  const httpServer = createServer();
  channel = createEventChannel({ httpServer, isAllowedOrigin: () => true });
  const hooks = followMarketData(createIbConnectionState());
  const router = new MarketDataRouter({ providers: createMarketDataProviders(), ...hooks });
  const ignore = () => undefined;
  manager = new MarketDataStreamManager({ io: channel, router, onMarketPrice: ignore, ...hooks });
  serveLiveBars(channel, { streams: manager, router });
  // Port 0 lets the system choose a free port, which `address()` knows only once the server is
  // listening.
  httpServer.listen(0, '127.0.0.1');
  await once(httpServer, 'listening');

  page = io(`http://127.0.0.1:${(httpServer.address() as AddressInfo).port}`, {
    forceNew: true,
    transports: ['websocket'],
    reconnectionDelay: 50,
  });
  // Runs on every connect, so a page that lost its connection subscribes again by itself.
  page.on('connect', () => page.emit('subscribe-live-bars', bar, ignore));
  page.on('live-bar-status', ({ status }) => statuses.push(status));
  page.on('live-bar', (event) => {
    bars.push(event);
    if (event.isFinal) finals.push(event.bar.date.slice(11, 16));
  });
  page.on('live-tick', ({ tick }) => ticks.push(Date.parse(tick.date)));
  // Each test thus starts at 18:30:52 with prices flowing.
  await passTime(2);
});
afterEach(async () => {
  page.disconnect();
  manager.shutdown();
  await channel.close();
  await feed.stop();
  await rm(folder, { recursive: true });
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * Lets the market trade, a second at a time, and waits until the page has a trade of that second.
 * Counting ticks won't do: each new subscription repeats the last quote.
 */
async function passTime(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second++) {
    const start = time;
    time += 1000;
    // With `start` at 18:30:50, a repeated quote from 18:30:50 doesn't count, while a trade at
    // 18:30:51 does.
    await vi.waitFor(() => expect(ticks.some((at) => at > start && at <= time)).toBe(true), {
      interval: 5,
    });
  }
}

/** Waits for the next statuses. */
async function heard(...expected: string[]): Promise<void> {
  // The whole list must match, so an unexpected status among the expected ones fails the test.
  // Emptying it afterwards lets the next call name only what came since.
  await vi.waitFor(() => expect(statuses).toEqual(expected));
  statuses = [];
}

test('a helper that is killed comes back with its subscriptions', async () => {
  await heard('streaming');
  await passTime(10);
  process.kill(Number(await readFile(path.join(folder, 'pid'), 'utf8')), 'SIGKILL');
  await heard('stopped');
  time += 30_000;
  await heard('streaming');
  await passTime(30);
  // From 18:30:52, ten seconds, the gap of 30 and thirty more lead to 18:32:02. Both minutes have
  // ended by then, and each is reported as final exactly once.
  expect(finals).toEqual(['18:30', '18:31']);
});

test('a provider that falls silent is taken up again where it was', async () => {
  await heard('streaming');
  feed.stream.mute(true);
  const before = ticks.length;
  time += 9000;
  await new Promise((resolve) => setTimeout(resolve, 300));
  // The clock now reads 18:31:01, but without a trade in the new minute the 18:30 bar isn't
  // finished yet.
  expect([ticks.length, finals]).toEqual([before, []]);
  feed.stream.mute(false);
  await passTime(2);
  expect(finals).toEqual(['18:30']);
  feed.stream.drop();
  await passTime(60);
  expect(finals).toEqual(['18:30', '18:31']);
  // `heard` emptied the list, so this shows that neither the silence nor the dropped connection
  // was reported to the page.
  expect(statuses).toEqual([]);
});

test('new settings and a page that connects again double nothing', async () => {
  await heard('streaming');
  manager.refreshConfig();
  await heard('stopped', 'streaming');
  await passTime(10);
  expect(finals).toEqual(['18:30']);

  // Closes only the transport, after which the client reconnects; `page.disconnect()` would keep
  // it from doing so.
  page.io.engine.close();
  await heard('streaming');
  await passTime(60);
  expect(finals).toEqual(['18:30', '18:31']);
});

test('Yahoo goes on with the bar that Interactive Brokers has begun', async () => {
  await heard('streaming');
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  try {
    vi.stubEnv('BROKER_PROFILE', 'ib');
    vi.stubEnv('IB_PORT', String(gateway.port));
    manager.refreshConfig();
    await heard('stopped', 'connecting', 'streaming');
    gateway.setPrice('AAPL', 101);
    await vi.waitFor(() => expect(bars.at(-1)?.provider).toBe('ib'));
    // Puts Yahoo's clock 55 seconds into the bar that the gateway began, so that its first trades
    // still belong to that bar.
    time = Date.parse(bars.at(-1)!.bar.date) + 55_000;
  } finally {
    // Stopping the gateway is also what makes the manager fall back to Yahoo, hence the statuses
    // awaited next.
    await gateway.stop();
  }
  await heard('connecting', 'streaming');
  await passTime(10);
  // Ten seconds after second 55 is 65 seconds after the bar's start, so the next minute has begun
  // and the bar is final. Its open of 101 is the gateway's price, though Yahoo finished it.
  expect(bars.filter(({ isFinal }) => isFinal).at(-1)).toMatchObject({
    provider: 'yf',
    bar: { open: 101, date: new Date(time - 65_000).toISOString() },
  });
});
