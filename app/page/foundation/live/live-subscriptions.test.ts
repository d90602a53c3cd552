import { expect, it, vi } from 'vitest';
import type { LiveBarsRequest, LiveBarsSubscribeAck } from '../../../shared/live-bars';
import type { ApiSocket } from '../api';
import { createLiveSubscriptions } from './live-subscriptions';
import { streamHealth } from './stream-health';

/** A connection that writes down what it is asked for, and answers when it is told to. */
function openFakeSocket() {
  const listeners = new Map<string, (event?: object) => void>();
  const asked: string[] = [];
  const answers = new Map<string, (answer: LiveBarsSubscribeAck) => void>();
  const socket = {
    connected: false,
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    off: (event: string) => listeners.delete(event),
    emit(event: string, pair: LiveBarsRequest, answer?: (reply: LiveBarsSubscribeAck) => void) {
      const name = `${pair.symbol} ${pair.barSize}`;
      asked.push(`${event.startsWith('un') ? '-' : '+'}${name}`);
      if (answer) answers.set(name, answer);
    },
  };
  return {
    socket: socket as unknown as ApiSocket,
    setConnected: (connected: boolean) => {
      socket.connected = connected;
      listeners.get(connected ? 'connect' : 'disconnect')?.();
    },
    tell: (event: string, details: object) => listeners.get(event)?.(details),
    answer: (name: string, reply: object) => answers.get(name)?.(reply as LiveBarsSubscribeAck),
    takeAsked: async () => {
      await Promise.resolve();
      return asked.splice(0);
    },
  };
}

const minute = (...symbols: string[]) => symbols.map((symbol) => ({ symbol, barSize: '1 min' }));

it('asks the server once for each pair, and only for what changed', async () => {
  const { socket, setConnected, takeAsked } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  subscriptions.serve(socket);
  const leaveList = subscriptions.follow(minute('SPY', 'QQQ'));
  const leaveChart = subscriptions.follow([{ symbol: 'spy', barSize: '60 secs' }]);
  expect(await takeAsked()).toEqual([]);
  setConnected(true);
  expect(await takeAsked()).toEqual(['+SPY 1 min', '+QQQ 1 min']);

  leaveList();
  const leaveLonger = subscriptions.follow(minute('SPY', 'QQQ', 'AMD'));
  expect(await takeAsked()).toEqual(['+AMD 1 min']);

  leaveLonger();
  expect(await takeAsked()).toEqual(['-QQQ 1 min', '-AMD 1 min']);
  leaveChart();
  expect(await takeAsked()).toEqual(['-SPY 1 min']);
});

it('subscribes anew on each connection', async () => {
  const { socket, setConnected, takeAsked } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  const stop = subscriptions.serve(socket);
  setConnected(true);
  const leave = subscriptions.follow(minute('SPY'));
  await takeAsked();
  setConnected(false);
  leave();
  subscriptions.follow(minute('QQQ'));
  expect(await takeAsked()).toEqual([]);
  setConnected(true);
  expect(await takeAsked()).toEqual(['+QQQ 1 min']);
  stop();
  subscriptions.follow(minute('AMD'));
  expect(await takeAsked()).toEqual([]);
});

it('tells those who follow a pair how it went, and asks again for a refused one', async () => {
  const { socket, setConnected, takeAsked, answer } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  subscriptions.serve(socket);
  setConnected(true);
  const [onList, onOther] = [vi.fn(), vi.fn()];
  subscriptions.follow(minute('SPY', 'QQQ'), onList);
  subscriptions.follow(minute('AMD'), onOther);
  await takeAsked();
  answer('SPY 1 min', { success: true, provider: 'yf' });
  answer('QQQ 1 min', { success: false, error: 'No provider' });
  expect(onList.mock.calls).toEqual([
    [minute('SPY')[0], { success: true, provider: 'yf' }],
    [minute('QQQ')[0], { success: false, error: 'No provider' }],
  ]);
  expect(onOther).not.toHaveBeenCalled();

  subscriptions.follow(minute('IBM'));
  expect(await takeAsked()).toEqual(['+QQQ 1 min', '+IBM 1 min']);
});

it('asks again for what no provider could serve, or went on with', async () => {
  vi.useFakeTimers();
  const { socket, setConnected, takeAsked, answer, tell } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  const stop = subscriptions.serve(socket);
  setConnected(true);
  subscriptions.follow(minute('SPY', 'QQQ', 'AMD'));
  await takeAsked();
  answer('SPY 1 min', { success: false, error: 'No provider' });
  const status = { barSize: '1 min', status: 'error' };
  tell('live-bar-status', { ...status, symbol: 'QQQ' });
  // This one tries on.
  tell('live-bar-status', { ...status, symbol: 'AMD', provider: 'yf' });
  expect(await takeAsked()).toEqual([]);
  vi.advanceTimersByTime(30_000);
  expect(await takeAsked()).toEqual(['+SPY 1 min', '+QQQ 1 min']);
  answer('SPY 1 min', { success: false, error: 'No provider' });
  stop();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

it('reports a dead feed while all followed streams are in error, and no longer', async () => {
  const { socket, setConnected, tell, answer, takeAsked } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  const stop = subscriptions.serve(socket);
  const readFeed = () => streamHealth.get().feed;
  const spy = { symbol: 'SPY', barSize: '1 min', provider: 'yf' };
  setConnected(true);
  subscriptions.follow(minute('SPY'));
  const leaveQuiet = subscriptions.follow(minute('QQQ'));
  subscriptions.follow(minute('NONE'));
  await takeAsked();
  answer('NONE 1 min', { success: false, error: 'No provider' });
  tell('live-bar-status', { ...spy, status: 'error' });
  expect(readFeed()).toBe('unknown');
  leaveQuiet();
  await takeAsked();
  expect(readFeed()).toBe('down');

  for (const [event, details, expected] of [
    ['live-bar-status', { status: 'streaming' }, 'working'],
    ['live-bar-status', { status: 'stopped' }, 'down'],
    ['live-tick', {}, 'working'],
    ['live-bar-status', { status: 'error' }, 'down'],
  ] as const) {
    tell(event, { ...spy, ...details });
    expect([event, details, readFeed()]).toEqual([event, details, expected]);
  }
  stop();
  expect(readFeed()).toBe('unknown');
});
