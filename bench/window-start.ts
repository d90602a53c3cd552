/**
 * How long after `npm start` the window shows the app's first screen, and how long after the start
 * of the desktop process itself. On built files: `npm run build`. Linux shows it on a screen that
 * nobody sees.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { joinWindow, writeBrowserWithPort } from '../tests/helpers/browser-with-port';
import { startDisplay } from '../tests/helpers/display';
import { findFreePort } from '../tests/helpers/free-port';

const RUNS = 5;
const START_LIMIT_MS = 30_000;

const display = await startDisplay();
/** The same for each start, as the user's: what the browser has kept of the page counts again. */
const port = await findFreePort();
const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));

async function measure(command: string, args: string[]): Promise<number> {
  const debuggingPort = await findFreePort();
  const startedAt = Date.now();
  const app = startProcess(command, args, {
    stdio: 'ignore',
    env: {
      PATH: process.env['PATH'],
      HOME: folder,
      ...display.env,
      NIMBREL_BROWSER: writeBrowserWithPort(folder, debuggingPort),
      PORT: String(port),
      QELT_DATA_ROOT: folder,
      QELT_USER_DATA_DIR: folder,
    },
  });
  const ended = whenEnded(app);
  try {
    const page = await join(debuggingPort, `http://127.0.0.1:${port}`, startedAt + START_LIMIT_MS);
    // The entry document is empty: its first content is the first screen.
    const paint = await page.waitForFunction(
      `performance.getEntriesByName('first-contentful-paint')[0]?.startTime`,
    );
    const openedAt = await page.evaluate('performance.timeOrigin');
    return Number(openedAt) + Number(await paint.jsonValue()) - startedAt;
  } finally {
    endProcess(app);
    await ended;
  }
}

async function join(debuggingPort: number, origin: string, limit: number): Promise<Page> {
  for (;;) {
    try {
      return await joinWindow(debuggingPort, origin);
    } catch (error) {
      if (Date.now() > limit) throw error;
      await wait(50);
    }
  }
}

const ways: Record<string, [string, string[]]> = {
  'npm start': ['npm', ['start']],
  'the desktop process': [process.execPath, ['app/dist/desktop/main.js']],
};
for (const [name, way] of Object.entries(ways)) {
  const times: number[] = [];
  for (let run = 1; run <= RUNS; run += 1) times.push(Math.round(await measure(...way)));
  console.log(`first screen after ${name}: ${times.join(', ')} ms`);
}
await display.stop();
await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
process.exit();
