import { chromium, type Browser } from 'playwright-core';
import { headlessBrowser } from './headless-browser';
import { WAIT_TIMEOUT_MS } from './wait-timeout';

/** Starts a real browser without a window. The caller closes it. */
export async function openBrowser(): Promise<Browser> {
  const browser = await chromium.launch({
    executablePath: headlessBrowser,
    // Chromium has no sandbox for root.
    chromiumSandbox: process.getuid?.() !== 0,
  });
  browser.on('context', (context) => context.setDefaultTimeout(WAIT_TIMEOUT_MS));
  return browser;
}
