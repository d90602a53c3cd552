/**
 * The desktop process: runs the API server inside itself, unless one answers already, and shows its
 * page in a window.
 */
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { findBrowser } from '../platform/find-browser';
import { createLogger } from '../platform/logger';
import { APP_ROOT, APP_USER_DATA_ROOT } from '../python-runtime';
import type { LocalCloud } from '../shared/local-cloud';
import { readAppVersion } from '../telemetry';
import type { DesktopHost, WindowOptions } from './hosts/host';
import { signInLocally } from './local-sign-in';

const serverOrigin = `http://127.0.0.1:${process.env['PORT'] || 5020}`;
const logger = createLogger('App');
const host = await createHost();

const mainWindow: WindowOptions = {
  title: 'Nimbrel',
  width: 1440,
  height: 960,
  minWidth: 1100,
  minHeight: 720,
  background: '#0f172a',
  opening: ['darwin', 'win32'].includes(process.platform) ? 'maximized-when-painted' : 'at-once',
  // The page's header is 58 px high.
  macButtons: { x: 18, y: 21 },
  controlsOverlay: { height: 58, color: '#07090d', symbolColor: '#b3bac8' },
  page: {
    origin: serverOrigin,
    popupFor: () => null,
    onRefusedAddress(address) {
      if (!/^(https?|mailto):/i.test(address)) return;
      host.openExternal(address).catch((error: unknown) => {
        logger.warn('An address could not be opened outside the app:', error);
      });
    },
  },
};

const localCloud = host.isPackaged ? undefined : process.env['NIMBREL_LOCAL_CLOUD'];
if (localCloud) {
  const cloud = JSON.parse(localCloud) as LocalCloud;
  host.handle('auth:google-sign-in', () => signInLocally(cloud));
}
host.onLastWindowClosed(() => {
  if (!host.capabilities.livesWithoutWindow) host.quit();
});
try {
  await host.ready();
  // A window takes as long to open as the server to load, so the user waits only once.
  const [window] = await Promise.all([host.openWindow(mainWindow), ensureServer()]);
  await window.load(serverOrigin);
} catch (error) {
  const text = error instanceof Error ? error.stack || error.message : String(error);
  await host.showErrorBox('Nimbrel could not start', text);
  host.quit();
}

async function createHost(): Promise<DesktopHost> {
  const userDataFolder = APP_USER_DATA_ROOT;
  if (process.versions['electron']) {
    const { loadElectronHost } = await import('./hosts/electron');
    const preloadFile = path.join(APP_ROOT, 'dist/desktop/electron-preload.cjs');
    return loadElectronHost({ userDataFolder, preloadFile });
  }
  const { createChromiumHost } = await import('./hosts/chromium');
  const executable = findBrowser();
  if (!executable) throw new Error('The window needs an installed Chrome, Edge or Chromium.');
  return createChromiumHost({
    executable,
    userDataFolder,
    appVersion: readAppVersion(APP_ROOT) ?? '',
    pageScriptFile: path.join(APP_ROOT, 'dist/desktop/chromium-page.cjs'),
  });
}

function answersHealth(): Promise<boolean> {
  return fetch(`${serverOrigin}/api/health`, { signal: AbortSignal.timeout(1_000) }).then(
    ({ ok }) => ok,
    () => false,
  );
}

async function ensureServer(): Promise<void> {
  if (await answersHealth()) return;
  await import('../server');
  for (let attempt = 1; attempt <= 60; attempt += 1) {
    if (await answersHealth()) return;
    await wait(500);
  }
  throw new Error(`The local server did not become ready at ${serverOrigin}.`);
}
