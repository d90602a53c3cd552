/*
 * Chooses the window shell from the runtime: under Electron it loads the Electron host, otherwise
 * it looks for an installed browser and throws when there is none. Each route gets the same user
 * data folder and its own script from `dist/desktop`.
 */
import path from 'node:path';
import { findBrowser } from '../../platform/find-browser';
import { APP_ROOT, APP_USER_DATA_ROOT } from '../../python-runtime';
import { readAppVersion } from '../../telemetry';
import type { DesktopHost } from './host';

/** Returns the shell of this process: Electron, else an installed browser. */
export async function createHost(): Promise<DesktopHost> {
  const userDataFolder = APP_USER_DATA_ROOT;
  const scripts = path.join(APP_ROOT, 'dist', 'desktop');
  if (process.versions['electron']) {
    // Imported inside the branch, so that this function doesn't load the Electron module in plain
    // Node.
    const { loadElectronHost } = await import('./electron');
    const preloadFile = path.join(scripts, 'electron-preload.cjs');
    return loadElectronHost({ userDataFolder, preloadFile });
  }
  const { createChromiumHost } = await import('./chromium');
  const executable = findBrowser();
  if (!executable) throw new Error('The window needs an installed Chrome, Edge or Chromium.');
  return createChromiumHost({
    executable,
    userDataFolder,
    appVersion: readAppVersion(APP_ROOT) ?? '',
    pageScriptFile: path.join(scripts, 'chromium-page.cjs'),
  });
}
