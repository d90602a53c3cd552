import { chromium, type Browser } from 'playwright-core';
import { findBrowser } from '../../app/platform/find-browser';

/** A real browser without a window. Whoever opens it closes it. */
export function openBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: findBrowser() ?? undefined,
    // Root gets no sandbox.
    chromiumSandbox: process.getuid?.() !== 0,
  });
}
