import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { endProcess } from '../../app/platform/child-process';
import { joinWindow, writeBrowserWithPort } from '../helpers/browser-with-port';
import { findDemoProcesses, startDemo } from '../helpers/demo';
import { startDisplay } from '../helpers/display';
import { findFreePort } from '../helpers/free-port';
import type { MovedClock } from '../helpers/moved-clock';

/** Longer than a 1-minute bar, which an alert waits for. */
const STEP_TIMEOUT_MS = 90_000;

/** Collects console errors, uncaught exceptions and failed requests. */
function watchForProblems(page: Page, problems: string[]): void {
  page.on('pageerror', (error) => problems.push(String(error)));
  page.on('console', (message) => {
    if (message.type() === 'error') problems.push(`${message.text()} ${message.location().url}`);
  });
  page.on('requestfailed', (request) => {
    const reason = request.failure()?.errorText;
    // Leaving a screen cancels its requests.
    if (reason !== 'net::ERR_ABORTED') problems.push(`${reason} ${request.url()}`);
  });
}

/** The demo in a real window, with an empty folder and the given clock. The caller stops it. */
export async function prepareDemoWindow(clock: MovedClock) {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-day-'));
  const display = await startDisplay();
  // The page's storage is tied to its origin, so every start uses the same port.
  const port = await findFreePort();
  const problems: string[] = [];
  let running: Awaited<ReturnType<typeof startDemo>> | undefined;
  let page: Page | undefined;

  async function waitForExit(): Promise<void> {
    await running?.ended;
    await expect.poll(() => findDemoProcesses(folder)).toEqual([]);
  }

  return {
    problems,

    /** Starts the demo and returns its page, showing `route`. */
    async start(route: string): Promise<Page> {
      const debuggingPort = await findFreePort();
      const browser = writeBrowserWithPort(folder, debuggingPort);
      const env = { ...display.env, ...clock.env, NIMBREL_BROWSER: browser };
      running = await startDemo(folder, env, port);
      const { address } = running;
      page = await vi.waitFor(() => joinWindow(debuggingPort, address), STEP_TIMEOUT_MS);
      page.setDefaultTimeout(STEP_TIMEOUT_MS);
      // The host treats an interrupted first load as a failed start.
      await page.waitForLoadState();
      await page.addInitScript(clock.script);
      watchForProblems(page, problems);
      await page.goto(address + route);
      return page;
    },

    /** Kills the desktop process and the server, so that neither can save anything. */
    async kill(): Promise<void> {
      await page?.removeAllListeners(undefined, { behavior: 'ignoreErrors' });
      const processes = await findDemoProcesses(folder);
      const app = processes.filter((line) => /^\s*\d+ \S+ \S*app\/dist\//.test(line));
      expect(app).not.toEqual([]);
      for (const line of app) process.kill(Number.parseInt(line), 'SIGKILL');
      await waitForExit();
    },

    async stop(): Promise<void> {
      if (running) endProcess(running.demo);
      await waitForExit();
      await display.stop();
      await rm(folder, { recursive: true });
    },
  };
}
