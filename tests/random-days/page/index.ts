import path from 'node:path';
import type { Computer } from '../day/computer';
import { PageSocket } from '../world/events';
import { createFetch } from '../world/fetch';
import { defineProgram } from '../world/program';
import { createBrowserWindow, type Browser } from './browser';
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

export type DayWindow = Awaited<ReturnType<typeof openDayWindow>>;

export async function openDayWindow(name: string, computer: Computer, browser: Browser) {
  const { clock, plan } = computer;
  const listeners = computer.person.listenTo(browser);
  const time = clock.createGlobals();
  const sockets: PageSocket[] = [];
  const client = new AbortController();

  const run = await loadProgram();
  const window = createBrowserWindow({
    time,
    browser,
    fetch: createFetch((request) => computer.send({ ...request, client: client.signal })),
    alert: (text) => listeners.onWarning('', text),
    openSocket() {
      const findHub = () => computer.server?.events ?? null;
      const socket = new PageSocket(`${name}-${sockets.length + 1}`, clock, findHub);
      sockets.push(socket);
      return socket;
    },
  });
  const screen = run(window).openScreen({ isWatched: plan.isWatched, ...listeners });
  return {
    ...screen,
    name,
    isOwn: browser.isOwn,
    lookElsewhere(seconds: number): void {
      screen.leaveHome();
      time.setTimeout(screen.comeHome, seconds * 1000);
    },
    /** Breaks its connection for live data, which it then looks for again. Requests still pass. */
    loseConnection(seconds = 1): void {
      computer.offline.push({ from: clock.now, to: clock.now + seconds * 1000 });
      sockets.forEach((socket) => socket.lose(seconds * 1000));
    },
    /** Closes at once, without a chance to finish anything. */
    close(): void {
      time.stop();
      listeners.onSelect(null);
      client.abort();
      sockets.forEach((socket) => socket.disconnect());
      browser.storage.closeFor(window);
      browser.locks.closeFor(window);
    },
  };
}
