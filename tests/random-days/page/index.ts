import path from 'node:path';
import type { DayClock } from '../world/clock';
import { PageSocket, type EventHub } from '../world/events';
import { createFetch } from '../world/fetch';
import type { HttpReply, HttpRequest } from '../world/http-exchange';
import { defineProgram } from '../world/program';
import { createBrowserWindow, type SharedLocks, type SharedStorage } from './browser';
import type { Screen, ScreenOptions } from './screen/types';

const loadProgram = defineProgram<{ openScreen: (options: ScreenOptions) => Screen }>(
  path.join(import.meta.dirname, 'screen/program.tsx'),
  {
    platform: 'browser',
    jsx: 'automatic',
    alias: { 'socket.io-client': path.join(import.meta.dirname, 'screen/socket.ts') },
    define: {
      'process.env.NODE_ENV': '"production"',
      'import.meta.env': '{"VITE_TELEMETRY_ENABLED":"false"}',
    },
    loader: { '.mp3': 'empty', '.png': 'empty', '.css': 'empty' },
  },
);

export interface DayWindowOptions extends ScreenOptions {
  name: string;
  /** Null while no server runs. */
  findHub: () => EventHub | null;
  /** Rejects like `fetch` if the server can't be reached, or dies before it has replied. */
  send: (request: HttpRequest) => Promise<HttpReply>;
  clock: DayClock;
  storage: SharedStorage;
  locks: SharedLocks;
}

export type DayWindow = Awaited<ReturnType<typeof openDayWindow>>;

export async function openDayWindow(options: DayWindowOptions) {
  const { name, clock, storage, locks, findHub, send, onWarning } = options;
  const time = clock.createGlobals();
  const sockets: PageSocket[] = [];
  const client = new AbortController();

  const run = await loadProgram();
  const window = createBrowserWindow({
    time,
    storage,
    locks,
    fetch: createFetch((request) => send({ ...request, client: client.signal })),
    alert: (text) => onWarning('', text),
    openSocket() {
      const socket = new PageSocket(`${name}-${sockets.length + 1}`, clock, findHub);
      sockets.push(socket);
      return socket;
    },
  });
  const screen = run(window).openScreen(options);
  return {
    ...screen,
    name,
    openedAt: clock.now,
    lookElsewhere(seconds: number): void {
      screen.leaveHome();
      time.setTimeout(screen.comeHome, seconds * 1000);
    },
    /** Breaks its connection for live data, which it then looks for again. Requests still pass. */
    loseConnection: (seconds = 1) => sockets.forEach((socket) => socket.lose(seconds * 1000)),
    /** Closes at once, without a chance to finish anything. */
    close(): void {
      time.stop();
      client.abort();
      sockets.forEach((socket) => socket.disconnect());
      storage.closeFor(window);
      locks.closeFor(window);
    },
  };
}
