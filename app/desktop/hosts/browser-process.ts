import { spawn, type ChildProcess } from 'node:child_process';
import { closeSync, existsSync, openSync, readlinkSync } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { buildChildProcessEnv } from '../../python-runtime';
import { DevToolsPipe } from './devtools-pipe';
import type { WindowOptions } from './host';

/** How long a browser may take to end when asked, before it is forced. */
const MAX_GOODBYE_MS = 3_000;
/** Of what the browser writes about its own troubles, for the message when it fails to start. */
const KEPT_COMPLAINTS = 1_000;

export interface Browser {
  devTools: DevToolsPipe;
  /** Resolves when the process has ended, with what it last complained about. */
  ended: Promise<string>;
  end(): Promise<string>;
}

/**
 * Starts an installed Chromium as one window without browser controls. It is led over a pair of
 * pipes, so that no port is open to other programs and it ends by itself when this process does.
 */
export function startBrowser(
  executable: string,
  userDataFolder: string,
  { title, width, height, background, opening }: WindowOptions,
): Browser {
  // A page of its own keeps the window dark until the app's page is there. An empty address would
  // open an ordinary browser window.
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
      // The app's own rules decide about new windows, and a covered window is still in use.
      '--disable-popup-blocking',
      '--disable-backgrounding-occluded-windows',
      // Strategies keep their time while the window is minimised.
      '--disable-background-timer-throttling',
      // Only cookies would lie in the keychain. There are none, and its question would come first.
      '--password-store=basic',
      '--use-mock-keychain',
      // Chromium refuses its sandbox to root, as in containers, and else warns above the page.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    {
      env: buildChildProcessEnv(),
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in a terminal reaches only this process, which then ends the browser in order.
      detached: process.platform !== 'win32',
    },
  );

  let complaints = '';
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-KEPT_COMPLAINTS);
  });
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message));
    child.once('exit', () => resolve(complaints.trim()));
  });
  const [, , , output, input] = child.stdio;
  const devTools = new DevToolsPipe(output as Writable, input as Readable);
  return { devTools, ended, end: () => endBrowser(child, devTools, ended) };
}

async function endBrowser(
  child: ChildProcess,
  devTools: DevToolsPipe,
  ended: Promise<string>,
): Promise<string> {
  // It may end before it has answered.
  devTools.send('Browser.close').catch(() => {});
  const limit = setTimeout(() => child.kill('SIGKILL'), MAX_GOODBYE_MS);
  return ended.finally(() => clearTimeout(limit));
}

/**
 * The profile holds the page's storage, and with it the sign-in. A second copy of the app has to
 * take another one: a browser started on a profile in use hands its window to the first and ends.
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
    // The link leads to "host-pid" and stays behind after a crash.
    const pid = Number(readlinkSync(path.join(folder, 'SingletonLock')).split('-').at(-1));
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
