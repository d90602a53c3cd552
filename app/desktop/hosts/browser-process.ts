import { spawn, type ChildProcess } from 'node:child_process';
import { closeSync, existsSync, openSync, readlinkSync } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { buildChildProcessEnv } from '../../python-runtime';
import { DevToolsPipe } from './devtools-pipe';
import type { WindowOptions } from './host';

/** Time for the browser to exit before it is killed. */
const MAX_GOODBYE_MS = 3_000;
/** Length of the browser's error output that is kept for the message when it fails to start. */
const KEPT_COMPLAINTS = 1_000;

/**
 * Starts an installed Chromium as one window without browser controls. It is driven over pipes
 * rather than a port, so other programs can't reach it, and it exits with this process.
 */
export function startBrowser(
  executable: string,
  userDataFolder: string,
  { title, width, height, background, opening }: WindowOptions,
) {
  // A dark start page until the app's page loads. Without an address, an ordinary browser window
  // would open.
  const firstPage = `<title>${title}</title><body style="background:${background}">`;
  const child = spawn(
    executable,
    [
      `--app=data:text/html,${encodeURIComponent(firstPage)}`,
      `--user-data-dir=${findFreeProfile(userDataFolder)}`,
      `--window-size=${width},${height}`,
      ...(opening === 'maximized-when-painted' ? ['--start-maximized'] : []),
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--hide-crash-restore-bubble',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-features=Translate',
      // The app decides about new windows itself, and keeps rendering covered ones.
      '--disable-popup-blocking',
      '--disable-backgrounding-occluded-windows',
      // Strategies need their timers while the window is minimised.
      '--disable-background-timer-throttling',
      // Keeps cookies, of which there are none, out of the keychain: it would prompt the user.
      '--password-store=basic',
      '--use-mock-keychain',
      // Chromium has no sandbox for root, as in containers, and would show a warning above the
      // page.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    {
      env: buildChildProcessEnv(),
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in a terminal reaches only this process, which then closes the browser properly.
      detached: process.platform !== 'win32',
    },
  );

  let complaints = '';
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-KEPT_COMPLAINTS);
  });
  /** Resolves with the last error output when the process exits. */
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message));
    child.once('exit', () => resolve(complaints.trim()));
  });
  const [, , , output, input] = child.stdio;
  const devTools = new DevToolsPipe(output as Writable, input as Readable);
  return { devTools, ended, end: () => endBrowser(child, devTools, ended) };
}

export type Browser = ReturnType<typeof startBrowser>;

async function endBrowser(
  child: ChildProcess,
  devTools: DevToolsPipe,
  ended: Promise<string>,
): Promise<string> {
  // The browser may exit before it replies.
  devTools.send('Browser.close').catch(() => {});
  const limit = setTimeout(() => child.kill('SIGKILL'), MAX_GOODBYE_MS);
  return ended.finally(() => clearTimeout(limit));
}

/**
 * Finds a free profile folder, which holds the page's storage and sign-in. A second copy of the app
 * needs its own: a browser started on a profile in use opens its window in the first one and exits.
 */
function findFreeProfile(userDataFolder: string): string {
  for (let number = 1; ; number += 1) {
    const folder = path.join(userDataFolder, number === 1 ? 'browser' : `browser-${number}`);
    if (!isProfileInUse(folder)) return folder;
  }
}

function isProfileInUse(folder: string): boolean {
  if (process.platform === 'win32') {
    const lock = path.join(folder, 'lockfile');
    if (!existsSync(lock)) return false;
    try {
      closeSync(openSync(lock, 'r+'));
      return false;
    } catch {
      return true;
    }
  }
  try {
    // The lock is a link to "host-pid", which a crash leaves behind.
    const pid = Number(readlinkSync(path.join(folder, 'SingletonLock')).split('-').at(-1));
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
