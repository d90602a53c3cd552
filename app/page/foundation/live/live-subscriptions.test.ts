/*
 * Tests how live subscriptions are shared, batched, restored after a reconnect and retried after a
 * failure. A fake socket logs what would be sent, and each test plays the server by connecting,
 * answering or pushing events. Requests leave in a microtask, so the tests read the log through
 * the asynchronous `takeSent`, which also empties it for the next step.
 */
import { expect, it, vi } from 'vitest';
import type { LiveBarsRequest, LiveBarsSubscribeAck } from '../../../shared/live-bars';
import type { ApiSocket } from '../api';
import { createLiveSubscriptions } from './live-subscriptions';

/** A fake socket that records requests and replies on demand. */
function openFakeSocket() {
  // Holds one listener per event name, which is enough because `serve` registers one for each.
  const listeners = new Map<string, (event?: object) => void>();
  const sent: string[] = [];
  const answers = new Map<string, (answer: LiveBarsSubscribeAck) => void>();
  const socket = {
    connected: false,
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    off: (event: string) => listeners.delete(event),
    emit(event: string, pair: LiveBarsRequest, answer?: (reply: LiveBarsSubscribeAck) => void) {
      const name = `${pair.symbol} ${pair.barSize}`;
      // Logs a subscription as `+SPY 1 min` and its removal as `-SPY 1 min`.
      sent.push(`${event.startsWith('un') ? '-' : '+'}${name}`);
      if (answer) answers.set(name, answer);
    },
  };
  return {
    socket: socket as unknown as ApiSocket,
    setConnected: (connected: boolean) => {
      socket.connected = connected;
      listeners.get(connected ? 'connect' : 'disconnect')?.();
    },
    push: (event: string, details: object) => listeners.get(event)?.(details),
    answer: (name: string, reply: object) => answers.get(name)?.(reply as LiveBarsSubscribeAck),
    takeSent: async () => {
      // The update was queued before this await, so it has run by the time the log is read.
      await Promise.resolve();
      return sent.splice(0);
    },
  };
}

const minute = (...symbols: string[]) => symbols.map((symbol) => ({ symbol, barSize: '1 min' }));

it('subscribes each pair once, and sends only changes', async () => {
  const { socket, setConnected, takeSent } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  subscriptions.serve(socket);
  const leaveList = subscriptions.follow(minute('SPY', 'QQQ'));
  // Another spelling of a pair that the list already follows: it is normalized to `SPY` and `1
  // min`, so no third request appears.
  const leaveChart = subscriptions.follow([{ symbol: 'spy', barSize: '60 secs' }]);
  expect(await takeSent()).toEqual([]);
  setConnected(true);
  expect(await takeSent()).toEqual(['+SPY 1 min', '+QQQ 1 min']);

  // Leaving and following in the same turn are compared as one change, so `SPY` and `QQQ` stay
  // subscribed.
  leaveList();
  const leaveLonger = subscriptions.follow(minute('SPY', 'QQQ', 'AMD'));
  expect(await takeSent()).toEqual(['+AMD 1 min']);

  leaveLonger();
  // `SPY` is kept because the chart still follows it.
  expect(await takeSent()).toEqual(['-QQQ 1 min', '-AMD 1 min']);
  leaveChart();
  expect(await takeSent()).toEqual(['-SPY 1 min']);
});

it('resubscribes on each connect', async () => {
  const { socket, setConnected, takeSent } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  const stop = subscriptions.serve(socket);
  setConnected(true);
  const leave = subscriptions.follow(minute('SPY'));
  await takeSent();
  // The disconnect forgets what was subscribed, so `SPY` needs no removal after the reconnect.
  setConnected(false);
  leave();
  subscriptions.follow(minute('QQQ'));
  expect(await takeSent()).toEqual([]);
  setConnected(true);
  expect(await takeSent()).toEqual(['+QQQ 1 min']);
  stop();
  // The fake socket still counts as connected, so the silence comes from `stop` having detached
  // it.
  subscriptions.follow(minute('AMD'));
  expect(await takeSent()).toEqual([]);
});

it('notifies the followers of a pair of the result, and retries a failed one on the next change', async () => {
  const { socket, setConnected, takeSent, answer } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  subscriptions.serve(socket);
  setConnected(true);
  const [onList, onOther] = [vi.fn(), vi.fn()];
  subscriptions.follow(minute('SPY', 'QQQ'), onList);
  subscriptions.follow(minute('AMD'), onOther);
  await takeSent();
  answer('SPY 1 min', { success: true, provider: 'yf' });
  answer('QQQ 1 min', { success: false, error: 'No provider' });
  expect(onList.mock.calls).toEqual([
    [minute('SPY')[0], { success: true, provider: 'yf' }],
    [minute('QQQ')[0], { success: false, error: 'No provider' }],
  ]);
  expect(onOther).not.toHaveBeenCalled();

  // The failed `QQQ` is no longer held, so the update that this new follower triggers requests it
  // again along with `IBM`.
  subscriptions.follow(minute('IBM'));
  expect(await takeSent()).toEqual(['+QQQ 1 min', '+IBM 1 min']);
});

it('retries after 30 seconds when no provider could serve a pair', async () => {
  vi.useFakeTimers();
  const { socket, setConnected, takeSent, answer, push } = openFakeSocket();
  const subscriptions = createLiveSubscriptions();
  const stop = subscriptions.serve(socket);
  setConnected(true);
  subscriptions.follow(minute('SPY', 'QQQ', 'AMD'));
  await takeSent();
  answer('SPY 1 min', { success: false, error: 'No provider' });
  const status = { barSize: '1 min', status: 'error' };
  push('live-bar-status', { ...status, symbol: 'QQQ' });
  // With a provider in the status, the server itself keeps retrying.
  push('live-bar-status', { ...status, symbol: 'AMD', provider: 'yf' });
  expect(await takeSent()).toEqual([]);
  // Both failures share one timer, which the later one restarted, so a single update retries the
  // two pairs.
  vi.advanceTimersByTime(30_000);
  expect(await takeSent()).toEqual(['+SPY 1 min', '+QQQ 1 min']);
  // Starts a new retry timer, so that the count below proves that `stop` clears it.
  answer('SPY 1 min', { success: false, error: 'No provider' });
  stop();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
