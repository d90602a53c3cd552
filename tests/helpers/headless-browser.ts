import { existsSync } from 'node:fs';
import { findBrowser } from '../../app/platform/find-browser.ts';

/** Debian's build of Chromium without windows, which needs half the processor time. */
const HEADLESS_CHROMIUM = '/usr/bin/chromium-headless-shell';

/** Path of the browser for tests that need no window. */
export const headlessBrowser =
  !process.env['NIMBREL_BROWSER'] && existsSync(HEADLESS_CHROMIUM)
    ? HEADLESS_CHROMIUM
    : (findBrowser() ?? undefined);
