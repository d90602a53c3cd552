/**
 * Live prices from a provider's socket through its script, the server and the event channel to a
 * page.
 */
import { createServer } from 'node:http';
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { io, type Socket } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startIbGatewayStandIn } from '../../../stand-ins/ib-gateway';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../../stand-ins/market-feed';
import { createIbConnectionState, followMarketData } from '../../ib-connection/state';
import { createEventChannel, type EventChannel } from '../../platform/event-channel';
import { listenOnLoopback } from '../../platform/listening';
import { serveLiveBars } from '../../server-core/routes/live-socket';
import type { PageToServerEvents, ServerToPageEvents } from '../../shared/event-channel';
import type { LiveBarEvent } from '../../shared/live-bars';
import { createMarketDataProviders } from '../providers';
import { MarketDataRouter } from '../router';
import { MarketDataStreamManager } from './stream-manager';

const bar = { symbol: 'AAPL', barSize: '1 min' };

let folder: string;
/** A Wednesday at 13:30:50 in New York. The market's clock advances only when a test sets it. */
let time: number;
let feed: MarketFeedStandIn;
let channel: EventChannel;
let manager: MarketDataStreamManager;
let page: Socket<ServerToPageEvents, PageToServerEvents>;
let statuses: string[];
let bars: LiveBarEvent[];
/** Start times of the final bars, as HH:MM in UTC. */
let finals: string[];
/** Times of the received trades. */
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
  // Probing would start Python a second time and block the test, with a timeout of its own.
  const skipProbe = 'case "$*" in *--probe) exit 0;; esac';
  await writeFile(
    python,
    `#!/bin/sh\n${skipProbe}\necho $$ > '${folder}/pid'\nexec python3 "$@"\n`,
  );
  await chmod(python, 0o755);
  vi.stubEnv('BROKER_PROFILE', 'simulation');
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

  page = io(`http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}`, {
    forceNew: true,
    transports: ['websocket'],
    reconnectionDelay: 50,
  });
  page.on('connect', () => page.emit('subscribe-live-bars', bar, ignore));
  page.on('live-bar-status', ({ status }) => statuses.push(status));
  page.on('live-bar', (event) => {
    bars.push(event);
    if (event.isFinal) finals.push(event.bar.date.slice(11, 16));
  });
  page.on('live-tick', ({ tick }) => ticks.push(Date.parse(tick.date)));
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
 * Advances the market second by second, and waits each time until the page receives a trade of that
 * second. Counting ticks won't do: each new subscription repeats the last quote.
 */
async function passTime(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second++) {
    const start = time;
    time += 1000;
    await vi.waitFor(() => expect(ticks.some((at) => at > start && at <= time)).toBe(true), {
      interval: 5,
    });
  }
}

async function expectStatuses(...expected: string[]): Promise<void> {
  await vi.waitFor(() => expect(statuses).toEqual(expected));
  statuses = [];
}

test('a killed helper restarts with its subscriptions', async () => {
  await expectStatuses('streaming');
  await passTime(10);
  process.kill(Number(await readFile(path.join(folder, 'pid'), 'utf8')), 'SIGKILL');
  await expectStatuses('stopped');
  time += 30_000;
  await expectStatuses('streaming');
  await passTime(30);
  expect(finals).toEqual(['18:30', '18:31']);
});

test('continues the bars after a silence and after a closed connection', async () => {
  await expectStatuses('streaming');
  feed.stream.mute(true);
  const before = ticks.length;
  time += 9000;
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([ticks.length, finals]).toEqual([before, []]);
  feed.stream.mute(false);
  await passTime(2);
  expect(finals).toEqual(['18:30']);
  feed.stream.drop();
  await passTime(60);
  expect(finals).toEqual(['18:30', '18:31']);
  expect(statuses).toEqual([]);
});

test('emits no final bar twice after new settings or a reconnect of the page', async () => {
  await expectStatuses('streaming');
  manager.refreshConfig();
  await expectStatuses('stopped', 'streaming');
  await passTime(10);
  expect(finals).toEqual(['18:30']);

  page.io.engine.close();
  await expectStatuses('streaming');
  await passTime(60);
  expect(finals).toEqual(['18:30', '18:31']);
});

test('Yahoo continues the bar that Interactive Brokers started', async () => {
  await expectStatuses('streaming');
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  try {
    vi.stubEnv('BROKER_PROFILE', 'ib');
    vi.stubEnv('IB_PORT', String(gateway.port));
    manager.refreshConfig();
    await expectStatuses('stopped', 'connecting', 'streaming');
    gateway.setPrice('AAPL', 101);
    await vi.waitFor(() => expect(bars.at(-1)?.provider).toBe('ib'));
    time = Date.parse(bars.at(-1)!.bar.date) + 55_000;
  } finally {
    await gateway.stop();
  }
  await expectStatuses('connecting', 'streaming');
  await passTime(10);
  expect(bars.filter(({ isFinal }) => isFinal).at(-1)).toMatchObject({
    provider: 'yf',
    bar: { open: 101, date: new Date(time - 65_000).toISOString() },
  });
});
