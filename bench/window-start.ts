/**
 * Time from `npm start`, and from the start of the desktop process, until the window shows its
 * first screen: the wizard on a first run, then the sign-in, then the workspace. Linux uses a
 * virtual display.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { pointAtCloud } from '../scripts/local-cloud';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startCloudStandIn } from '../stand-ins/cloud';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { joinWindow, writeBrowserWithPort } from '../tests/helpers/browser-with-port';
import { startDisplay } from '../tests/helpers/display';
import { findFreePort } from '../tests/helpers/free-port';

const RUNS = 5;
const START_TIMEOUT_MS = 60_000;

type Launcher = [command: string, args: string[]];

const desktopProcess: Launcher = [process.execPath, ['app/dist/desktop/main.js']];
const launchers: Record<string, Launcher> = {
  'npm start': ['npm', ['start']],
  'the desktop process': desktopProcess,
};

interface Screen {
  name: string;
  /** Text of this screen that no loading screen contains. */
  text: string;
  /** Buttons that lead here from the previous screen, so that later starts begin here. */
  buttons: string[];
}

const screens: Screen[] = [
  { name: 'welcome screen', text: 'Get Started', buttons: [] },
  {
    name: 'sign-in',
    text: 'Continue with Google',
    buttons: ['Get Started', 'Continue', 'Continue', 'Continue', 'Open My Workspace'],
  },
  { name: 'workspace', text: 'Watch List', buttons: ['Continue with Google'] },
];

const display = await startDisplay();
const cloud = await startCloudStandIn();
const feed = await startMarketFeedStandIn({ alwaysOpen: true });
const agentTools = installAgentToolStandIns();
/** The same profile for each start, like a user's, including the browser's cache. */
const port = await findFreePort();
const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));

async function join(debuggingPort: number, limit: number): Promise<Page> {
  for (;;) {
    try {
      return await joinWindow(debuggingPort, `http://127.0.0.1:${port}`);
    } catch (error) {
      if (Date.now() > limit) throw error;
      await wait(50);
    }
  }
}

/** Starts the app, passes its page to `use`, then stops it. */
async function withApp<Result>(
  [command, args]: Launcher,
  use: (page: Page, startedAt: number) => Promise<Result>,
): Promise<Result> {
  const debuggingPort = await findFreePort();
  const startedAt = Date.now();
  const app = startProcess(command, args, {
    stdio: 'ignore',
    env: {
      PATH: process.env['PATH'],
      HOME: folder,
      ...display.env,
      ...pointAtCloud(cloud, { firstWatchlist: ['SPY', 'QQQ', 'AAPL'] }),
      ...feed.environment,
      ...agentTools.env,
      NIMBREL_BROWSER: writeBrowserWithPort(folder, debuggingPort),
      NIMBREL_CREDENTIAL_SERVICE: path.basename(folder),
      PORT: String(port),
      BROKER_PROFILE: 'simulation',
      QELT_DATA_ROOT: folder,
      QELT_SETTINGS_FILE: path.join(folder, 'settings.env'),
      QELT_USER_DATA_DIR: folder,
    },
  });
  const ended = whenEnded(app);
  try {
    return await use(await join(debuggingPort, startedAt + START_TIMEOUT_MS), startedAt);
  } finally {
    endProcess(app);
    await ended;
  }
}

/** Returns when the text was first visible, at the earliest when the window was joined. */
async function waitForText(page: Page, text: string): Promise<number> {
  const seenAt = await page.waitForFunction(
    `document.body?.textContent.includes(${JSON.stringify(text)}) && Date.now()`,
  );
  return Number(await seenAt.jsonValue());
}

/** The document is empty at first, but its first content may be a loading screen. */
async function waitForFirstPaint(page: Page): Promise<number> {
  const paintedAt = await page.waitForFunction(
    `performance.getEntriesByName('first-contentful-paint')[0]?.startTime + performance.timeOrigin`,
  );
  return Math.round(Number(await paintedAt.jsonValue()));
}

/** Not measured. It also fills the browser's cache. */
function goTo({ text, buttons }: Screen): Promise<void> {
  return withApp(desktopProcess, async (page) => {
    for (const name of buttons) await page.getByRole('button', { name, exact: true }).click();
    await waitForText(page, text);
  });
}

function measure(launcher: Launcher, { text }: Screen) {
  return withApp(launcher, async (page, startedAt) => ({
    shownMs: (await waitForText(page, text)) - startedAt,
    paintMs: (await waitForFirstPaint(page)) - startedAt,
  }));
}

try {
  for (const screen of screens) {
    await goTo(screen);
    for (const [name, launcher] of Object.entries(launchers)) {
      const runs = [];
      for (let run = 1; run <= RUNS; run += 1) runs.push(await measure(launcher, screen));
      console.log(`${screen.name} after ${name}`);
      console.log(`  first paint: ${runs.map(({ paintMs }) => paintMs).join(', ')} ms`);
      console.log(`  its text:    ${runs.map(({ shownMs }) => shownMs).join(', ')} ms`);
    }
  }
} finally {
  agentTools.stop();
  await Promise.all([display.stop(), cloud.stop(), feed.stop()]);
  await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}
process.exit();
