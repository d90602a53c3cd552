import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../../app/platform/find-browser';
import { WAIT_TIMEOUT_MS } from './wait-timeout';

/**
 * Writes a script that starts the installed browser with a debugging port for tests; the app itself
 * uses pipes. Set `NIMBREL_BROWSER` to the file.
 */
export function writeBrowserWithPort(folder: string, port: number): string {
  const file = path.join(folder, 'browser-with-port');
  const browser = findBrowser();
  if (!browser) throw new Error('These tests need an installed Chrome, Edge or Chromium.');
  const script = `#!/bin/sh\nexec '${browser}' --remote-debugging-port=${port} "$@"\n`;
  writeFileSync(file, script, { mode: 0o700 });
  return file;
}

/**
 * Connects to the page of the app's window. While connected, the page counts as visible and
 * focused.
 */
export async function joinWindow(port: number, origin: string): Promise<Page> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const pages = browser.contexts().flatMap((context) => context.pages());
  const page = pages.find((candidate) => candidate.url().startsWith(origin));
  if (!page) throw new Error(`No window shows ${origin}.`);
  page.setDefaultTimeout(WAIT_TIMEOUT_MS);
  return page;
}
