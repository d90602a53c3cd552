import { chromium, type Browser } from 'playwright-core';
import { headlessBrowser } from './headless-browser';

/** Playwright's own limit of 30 s is too short on a busy machine. */
const MAX_WAIT_MS = 60_000;

/** Starts a real browser without a window. The caller closes it. */
export async function openBrowser(): Promise<Browser> {
  const browser = await chromium.launch({
    executablePath: headlessBrowser,
    // Chromium has no sandbox for root.
    chromiumSandbox: process.getuid?.() !== 0,
  });
  browser.on('context', (context) => context.setDefaultTimeout(MAX_WAIT_MS));
  return browser;
}
