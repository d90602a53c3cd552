import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { RELAUNCH_EXIT_CODE } from '../app/desktop/hosts/relaunch';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { findAppRoot } from '../app/platform/app-root';
import { findBrowser } from '../app/platform/find-browser';
import { END_MESSAGE, LAUNCHER_VARIABLE } from '../app/platform/launcher';
import { findPortProblem } from '../app/platform/listening';
import { thisMachine } from '../app/platform/search-path';
import { fetchServerId, servesFolder } from '../app/platform/server-instance';
import { canShowWindows } from './display';
import { canBrowserStart, canElectronStart, isRoot } from './sandbox';

const root = path.dirname(findAppRoot());
const serverAlone = 'app/dist/server.js';
/** Slightly longer than the server's own grace period for open connections. */
const MAX_GOODBYE_MS = 6_000;

export interface AppRun {
  env: NodeJS.ProcessEnv;
  port: number;
  /** Returns the path of Electron's runtime, or null. Called only if a window can be shown. */
  getElectron: () => Promise<string | null>;
  /** Printed once the app responds. */
  readyText?: string;
}

const { ppid } = process;

/** Aborts on a termination signal, and when the parent shell has exited. */
function watchForEnd(): AbortSignal {
  const end = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => end.abort());
  }
  setInterval(() => {
    if (process.ppid !== ppid) end.abort();
  }, 1_000).unref();
  return end.signal;
}

/**
 * Runs the built app until it exits or this process is stopped: in Electron, else in an installed
 * browser, else without a window. Returns its exit code.
 */
export async function runApp({ env, port, getElectron, readyText = '' }: AppRun): Promise<number> {
  const end = watchForEnd();
  // A download may be running before the app starts; it ends with this process.
  end.onabort = () => process.exit(0);
  const [command, ...args] = await chooseShell(env, getElectron);
  const isWithoutWindow = args.includes(serverAlone);
  // A window would simply show the Nimbrel that is already running on this port.
  const portProblem = isWithoutWindow && (await describePortProblem(port, 'a running Nimbrel'));
  if (portProblem) {
    const serverId = await fetchServerId(port);
    const isRunning = serverId && servesFolder(serverId, env['QELT_DATA_ROOT'] ?? '');
    console.error(
      isRunning
        ? `Nimbrel is already running: http://127.0.0.1:${port}`
        : `${portProblem}\nTo use another port, name it in the variable PORT.`,
    );
    return 1;
  }
  let exitCode: number | null;
  do {
    if (end.aborted) return 0;
    const app = startProcess(command, args, {
      cwd: root,
      env: { ...env, PORT: String(port), [LAUNCHER_VARIABLE]: String(process.pid) },
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    });
    end.onabort = () => {
      if (process.platform === 'win32') app.send(END_MESSAGE, () => undefined);
      else app.kill();
      setTimeout(() => endProcess(app), MAX_GOODBYE_MS).unref();
    };
    const ended = new AbortController();
    const address = `http://127.0.0.1:${port}`;
    const withoutWindow =
      'A window needs a display and a working Chrome, Edge or Chromium.' +
      `\nOpen ${address} in any browser instead. Ctrl+C ends the app.`;
    const text = [isWithoutWindow && withoutWindow, readyText].filter(Boolean).join('\n');
    if (text) void printWhenReady(address, `\n${text}\n`, ended.signal);
    await whenEnded(app);
    ended.abort();
    exitCode = app.exitCode;
  } while (exitCode === RELAUNCH_EXIT_CODE);
  return exitCode ?? 1;
}

/** Explains why the app can't use the port. Null if it can. */
export async function describePortProblem(port: number, user: string): Promise<string | null> {
  const problem = await findPortProblem(port);
  if (problem?.code !== 'EADDRINUSE') return problem && problem.message;
  return `Port ${port} is in use, perhaps by ${user}: http://127.0.0.1:${port}`;
}

async function chooseShell(
  env: NodeJS.ProcessEnv,
  getElectron: AppRun['getElectron'],
): Promise<[string, ...string[]]> {
  if (await canShowWindows(env)) {
    // A browser set by the user takes precedence.
    const electron = env['NIMBREL_BROWSER'] ? null : await getElectron();
    if (electron && canElectronStart(electron)) {
      return [electron, ...(isRoot ? ['--no-sandbox'] : []), '.'];
    }
    const browser = findBrowser({ ...thisMachine, env });
    if (browser && canBrowserStart(browser)) {
      return [process.execPath, 'app/dist/desktop/main.js'];
    }
  }
  return [process.execPath, serverAlone];
}

async function printWhenReady(address: string, text: string, ended: AbortSignal): Promise<void> {
  while (!ended.aborted) {
    const isReady = await fetch(`${address}/api/health`, { signal: ended }).then(
      ({ ok }) => ok,
      () => false,
    );
    if (isReady) {
      console.log(text);
      return;
    }
    await wait(100);
  }
}
