import { createServer } from 'node:http';
import { io, type Socket } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEventChannel, type EventChannel } from '../../platform/event-channel';
import { listenOnLoopback } from '../../platform/listening';
import type { LiveBarsSource } from '../../shared/live-bars';
import { serveLiveBars } from './live-socket';

const source: LiveBarsSource = {
  provider: 'yf',
  providerLabel: 'YF',
  dataMode: 'delayed',
  dataDelay: 0,
  fallbackChain: ['ib', 'yf'],
};
const aapl = { symbol: 'AAPL', barSize: '1 min' };

let channel: EventChannel;
/** Untyped, because any local program may send anything. */
let page: Socket;
/** Calls to the streams, in order. */
let calls: string[];
let answerProbe: () => void;
let probes: number;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  calls = [];
  probes = 0;
  const httpServer = createServer();
  channel = createEventChannel({ httpServer, isAllowedOrigin: () => true });
  serveLiveBars(channel, {
    streams: {
      subscribeSocketToLiveBars(_connection, { symbol, barSize }) {
        if (!symbol) throw new Error('Symbol and barSize are required for live subscription.');
        if (symbol === 'ODD') throw new Error('');
        calls.push(`+${symbol} ${barSize}`);
        return source;
      },
      unsubscribeSocketFromLiveBars: (_connection, { symbol, barSize }) =>
        void calls.push(`-${symbol} ${barSize}`),
      cleanupSocket: () => void calls.push('gone'),
    },
    router: {
      resolveChain: (_capability, request) => (request?.symbol === 'BTC-USD' ? ['yf'] : ['ib']),
    },
    hasWindow: true,
    probeIb: () => {
      probes += 1;
      return new Promise<void>((resolve) => (answerProbe = resolve));
    },
  });
  const port = await listenOnLoopback(httpServer, 0);
  page = io(`http://127.0.0.1:${port}`, { forceNew: true, transports: ['websocket'] });
});
afterEach(async () => {
  page.disconnect();
  await channel.close();
  vi.restoreAllMocks();
});

const probed = (times: number) => vi.waitFor(() => expect(probes).toBe(times));

test('tells a page of the app’s window, and of the provider of its live bars', async () => {
  const greetings = ['test-connection', 'app-window'].map(
    (event) => new Promise((resolve) => page.once(event, resolve)),
  );
  expect(await Promise.all(greetings)).toEqual([
    { message: 'WebSocket connection established' },
    { hasWindow: true },
  ]);

  const acknowledged = page.emitWithAck('subscribe-live-bars', { ...aapl, provider: 'yf' });
  await probed(1);
  expect(calls).toEqual([]);
  answerProbe();
  expect(await acknowledged).toEqual({ success: true, ...source });

  const pair = { symbol: 'BTC-USD', barSize: '1 min' };
  expect(await page.emitWithAck('subscribe-live-bars', pair)).toMatchObject({ success: true });
  expect(probes).toBe(1);
  expect(await page.emitWithAck('unsubscribe-live-bars', pair)).toEqual({ success: true });
  expect(calls).toEqual(['+AAPL 1 min', '+BTC-USD 1 min', '-BTC-USD 1 min']);
});

test('an unsubscribe during a pending subscribe runs after it', async () => {
  page.emit('subscribe-live-bars', aapl);
  const left = page.emitWithAck('unsubscribe-live-bars', { symbol: 'aapl', barSize: '1 min' });
  await page.emitWithAck('unsubscribe-live-bars', { symbol: 'MSFT', barSize: '1 min' });
  await probed(1);
  answerProbe();
  expect(await left).toEqual({ success: true });
  expect(calls).toEqual(['-MSFT 1 min', '+AAPL 1 min', '-aapl 1 min']);
});

test('a page that disconnects during a pending subscribe gets no subscription', async () => {
  page.emit('subscribe-live-bars', aapl);
  await probed(1);
  page.disconnect();
  await vi.waitFor(() => expect(calls).toEqual(['gone']));
  answerProbe();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(calls).toEqual(['gone']);
});

test.each([
  ['nothing', undefined, 'Symbol and barSize are required for live subscription.'],
  ['null', null, 'Symbol and barSize are required for live subscription.'],
  ['a text', 'AAPL', 'Symbol and barSize are required for live subscription.'],
  ['an odd symbol', { symbol: 'ODD' }, 'Subscription failed'],
])(
  '%s instead of a request is rejected, and the connection stays usable',
  async (_, payload, error) => {
    const given = payload === undefined ? [] : [payload];
    const refused = page.emitWithAck('subscribe-live-bars', ...given);
    await probed(1);
    answerProbe();
    expect(await refused).toEqual({ success: false, error });
    expect(await page.emitWithAck('unsubscribe-live-bars', ...given)).toEqual({ success: true });
  },
);
