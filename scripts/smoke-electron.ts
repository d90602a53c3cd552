/**
 * `npm run smoke:electron`: starts and stops the built app in the real Electron. Downloads the
 * runtime if missing, and fails if it can't.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { startCloudStandIn } from '../stand-ins/cloud';
import { joinWindow } from '../tests/helpers/browser-with-port';
import { openDevTools } from '../tests/helpers/devtools-socket';
import { startDisplay } from '../tests/helpers/display';
import { findFreePort } from '../tests/helpers/free-port';
import { buildWhenStale } from './build-when-stale';
import { fetchElectron, findElectron } from './electron-runtime';
import { pointAtCloud } from './local-cloud';
import { isRoot } from './sandbox';

const START_TIMEOUT_MS = 30_000;

/**
 * Comes before the folder, display and cloud exist, so that giving up leaves nothing behind.
 */
const electron = findElectron() ?? (await fetchElectron().catch(giveUp));
await buildWhenStale();

const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-smoke-'));
const [display, cloud, port, debuggingPort] = await Promise.all([
  startDisplay(),
  startCloudStandIn(),
  findFreePort(),
  findFreePort(),
]);
const sandbox = isRoot ? ['--no-sandbox'] : [];
/**
 * Later entries of the environment win: the display and the local cloud replace inherited
 * variables, and settings and data go to the temporary folder.
 */
const app = startProcess(electron, [`--remote-debugging-port=${debuggingPort}`, ...sandbox, '.'], {
  cwd: path.resolve(import.meta.dirname, '..'),
  stdio: ['ignore', 'inherit', 'inherit'],
  env: {
    ...process.env,
    ...display.env,
    ...pointAtCloud(cloud, { skipsOnboarding: true }),
    PORT: String(port),
    QELT_SETTINGS_FILE: path.join(folder, 'settings.env'),
    QELT_DATA_ROOT: folder,
    QELT_USER_DATA_DIR: folder,
    BROKER_PROFILE: 'simulation',
  },
});
/**
 * Awaited twice: after the window is closed, and in the clean-up, which is also reached when a
 * step has failed.
 */
const ended = whenEnded(app);
try {
  const page = await join(`http://127.0.0.1:${port}`);
  // Passed as text because nimbrelShell exists only in the page, not in this process.
  assert.deepEqual(await page.evaluate('[nimbrelShell.platform, nimbrelShell.customTitleBar]'), [
    process.platform,
    true,
  ]);
  // No account has to be picked, since pointAtCloud has put the choice into the sign-in address.
  await page.getByRole('button', { name: 'Continue with Google' }).click();
  await page.getByRole('navigation').waitFor();
  // Closing the window has to end the app by itself, with exit code 0.
  await (await openDevTools(debuggingPort)).closeWindow();
  await ended;
  assert.equal(app.exitCode, 0);
  console.log('The app works in Electron: window, bridge, sign-in and end.');
} finally {
  // After a failed step, the app may still be running. Its end is awaited before its cloud,
  // display and data folder go away.
  endProcess(app);
  await ended;
  await Promise.all([cloud.stop(), display.stop()]);
  await rm(folder, { recursive: true, force: true });
}
// Ends even if an open connection would keep this process alive. A failed check doesn't get here,
// as its error is thrown on.
process.exit();

/**
 * Returning never keeps null and undefined out of the type of the runtime's path.
 */
function giveUp(error: Error): never {
  console.error(`Nothing was tested. ${error.message}`);
  process.exit(1);
}

async function join(origin: string): Promise<Page> {
  const limit = Date.now() + START_TIMEOUT_MS;
  for (;;) {
    try {
      return await joinWindow(debuggingPort, origin);
    } catch (error) {
      // Until the window exists, joining fails and is tried again. The last error is passed on
      // after 30 s, or at once if the app has ended.
      if (Date.now() > limit || app.exitCode !== null) throw error;
      await wait(200);
    }
  }
}
