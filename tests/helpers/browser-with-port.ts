import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../../app/platform/find-browser';

/**
 * The installed browser, open to tests on a port as well: the app itself speaks to it over pipes.
 * Name the file in `NIMBREL_BROWSER`.
 */
export function writeBrowserWithPort(folder: string, port: number): string {
  const file = path.join(folder, 'browser-with-port');
  const browser = findBrowser();
  if (!browser) throw new Error('These tests need an installed Chrome, Edge or Chromium.');
  const script = `#!/bin/sh\nexec '${browser}' --remote-debugging-port=${port} "$@"\n`;
  writeFileSync(file, script, { mode: 0o700 });
  return file;
}

/** The page of the app's window. While joined it thinks that it is always in sight and focused. */
export async function joinWindow(port: number, origin: string): Promise<Page> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const pages = browser.contexts().flatMap((context) => context.pages());
  const page = pages.find((candidate) => candidate.url().startsWith(origin));
  if (!page) throw new Error(`No window shows ${origin}.`);
  return page;
}
