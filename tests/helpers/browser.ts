import { chromium, type Browser } from 'playwright-core';
import { findBrowser } from '../../app/platform/find-browser';

/** Starts a real browser without a window. The caller closes it. */
export function openBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: findBrowser() ?? undefined,
    // Chromium has no sandbox for root.
    chromiumSandbox: process.getuid?.() !== 0,
  });
}
