/*
 * Runs the connection hook in a real React root against a fake socket and checks what it writes to
 * the desk: feed state, guest flag and reconnects. The API module is mocked so that the hook
 * receives the fake. Tests then play the server by calling `receive`, and the user by rendering
 * again with another idle state. Desk and root are new for each test, but the socket object is
 * shared, so its count is reset before a test and unmounting clears its listeners.
 */
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ApiSocket } from '../../foundation/api';
import { IdleDataSaverContext, type IdleState } from '../../foundation/idle';
import { createDesk, type Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { removeSymbol } from '../list/list-changes';
import { useLiveConnection } from './use-live-connection';

/** A fake socket that emits events on demand and counts reconnects. */
const socket = vi.hoisted(() => {
  const listeners = new Map<string, ((payload?: unknown) => void)[]>();
  return {
    restarts: 0,
    on: (event: string, listener: () => void) =>
      listeners.set(event, [...(listeners.get(event) ?? []), listener]),
    // Only a call without an event clears the listeners. The hook's cleanup makes that call, which
    // keeps the old desk's handlers out of the next test.
    off: (event?: string) => (event ? undefined : listeners.clear()),
    emit: () => undefined,
    disconnect() {
      // Reports the disconnect synchronously, so the hook's handler has run before `connect` is
      // called.
      socket.receive('disconnect');
      return this as unknown as ApiSocket;
    },
    // Counts the restart without emitting 'connect'. The feed therefore stays 'restoring' until a
    // test emits that event.
    connect: () => void (socket.restarts += 1),
    receive: (event: string, payload: unknown = event) =>
      listeners.get(event)?.forEach((listener) => listener(payload)),
  };
});
vi.mock(import('../../foundation/api'), async (load) => ({
  ...(await load()),
  createApiSocket: () => socket as unknown as ApiSocket,
}));

let desk: Desk;
let root: Root;

function Connection() {
  useLiveConnection(desk);
  return null;
}

function setIdle(state: Partial<IdleState>) {
  const idle = { isUiDataSaverActive: false, wakeGeneration: 0, ...state } as IdleState;
  // `flushSync` finishes the render and its effects before it returns, so a test can check the
  // result on the next line.
  flushSync(() =>
    root.render(
      <IdleDataSaverContext value={idle}>
        <Connection />
      </IdleDataSaverContext>,
    ),
  );
}

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'info').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  socket.restarts = 0;
  desk = createDesk();
  root = createRoot(document.createElement('div'));
  // The first generation the hook sees is its baseline. Starting at 3 rather than 0 shows that
  // mounting alone doesn't count as a wake-up.
  setIdle({ wakeGeneration: 3 });
});
afterEach(() => {
  root.unmount();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const readFeed = () => desk.connection.get().feed;

it('sets the feed state from the socket’s events', () => {
  expect(socket.restarts).toBe(0);
  const feeds = ['connect', 'disconnect', 'connect_error', 'connect'].map((event) => {
    socket.receive(event);
    return readFeed();
  });
  expect(feeds).toEqual(['active', 'restoring', 'error', 'active']);
});

it.each([
  ['without a window of the app', false, undefined, false],
  ['in another browser', true, undefined, true],
  ['in the app’s window', true, true, false],
  ['in a second copy of the app', true, false, true],
])('%s, a page runs the strategies or not', async (_place, hasWindow, runsServer, isGuest) => {
  if (runsServer !== undefined)
    vi.stubGlobal('nimbrelShell', { runsServer: () => Promise.resolve(runsServer) });
  // Unknown until the server has sent 'app-window'.
  expect(desk.connection.get().isGuest).toBeNull();
  socket.receive('app-window', { hasWindow });
  await expect.poll(() => desk.connection.get().isGuest).toBe(isGuest);
});

it('asks the desktop process again if that can’t tell whether strategies run here', async () => {
  // The single rejection is used up first, so call one fails and call two resolves to true.
  const runsServer = vi.fn().mockResolvedValue(true).mockRejectedValueOnce(new Error('Busy.'));
  vi.stubGlobal('nimbrelShell', { runsServer });
  socket.receive('app-window', { hasWindow: true });
  await expect.poll(() => desk.connection.get().isGuest).toBe(false);
});

it('pauses while the user is idle, and reconnects once when idling ends with a wake-up', () => {
  const isLive = () => isFeedLive({ ...desk.connection.get(), isShown: true });
  socket.receive('connect');
  expect(isLive()).toBe(true);
  setIdle({ wakeGeneration: 3, isUiDataSaverActive: true });
  expect(isLive()).toBe(false);
  // A reconnect during idling makes the feed 'active' again, yet the data saver must keep it from
  // counting as live.
  socket.receive('disconnect');
  socket.receive('connect');
  expect(isLive()).toBe(false);

  // Idling ends and the generation rises from 3 to 4 in one render. Both are reasons to restore,
  // but only one restart may follow.
  setIdle({ wakeGeneration: 4 });
  expect([socket.restarts, readFeed()]).toEqual([1, 'restoring']);
  socket.receive('connect');
  expect(readFeed()).toBe('active');
  // A wake-up without idling before it is enough for a restart.
  setIdle({ wakeGeneration: 5 });
  expect(socket.restarts).toBe(2);
});

it('doesn’t reconnect for an empty watchlist, but keeps the feed active', () => {
  socket.receive('connect');
  for (const symbol of desk.list.get().symbols) removeSymbol(desk, symbol);
  setIdle({ wakeGeneration: 3, isUiDataSaverActive: true });
  setIdle({ wakeGeneration: 3 });
  expect([socket.restarts, readFeed()]).toEqual([0, 'active']);
});
