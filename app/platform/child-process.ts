/** Starts and ends every process of the app. */
import { spawn, spawnSync, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { buildCmdArguments, runsThroughCmd, windowsProgram } from './windows-command-line';

/** How long a process may take to end when asked, before it is forced. */
export const FORCED_END_MS = 2_000;
/** How long what a process left behind may go on after its exit. */
const LEFTOVER_MS = 250;
/** How long after its exit output may still come, when something else holds its pipes open. */
export const LAST_OUTPUT_MS = 500;

const isWindows = process.platform === 'win32';

export interface StartOptions extends Pick<SpawnOptions, 'cwd' | 'env' | 'stdio'> {
  /**
   * For browsers, terminals and what launches them: the process may outlive the app, and what it
   * started outlives it. Otherwise all of it ends with the process, and at the latest with the app.
   */
  independent?: boolean;
}

/** The processes that end with the app, each until nothing is left of what it started. */
const owned = new Set<ChildProcess>();

/**
 * Starts a process without a window. One that could not be started has no `pid`; the reason comes
 * as its `error` event, so the caller must listen for that.
 */
export function startProcess(
  command: string,
  args: readonly string[],
  { independent = false, ...options }: StartOptions = {},
): ChildProcess {
  const needsCmd = runsThroughCmd(command);
  const child = spawn(
    needsCmd ? windowsProgram('cmd.exe') : command,
    needsCmd ? buildCmdArguments(command, args) : args,
    {
      ...options,
      windowsHide: true,
      windowsVerbatimArguments: needsCmd,
      // Leads a process group: our signals reach all of it, and Ctrl+C in a terminal only us.
      detached: !isWindows,
    },
  );
  // A process may end before it has read its input; its exit tells what there is to tell.
  child.stdin?.on('error', () => {});
  if (!independent && child.pid !== undefined) own(child);
  return child;
}

function own(child: ChildProcess): void {
  owned.add(child);
  child.once('exit', () => {
    if (!isWindows && signalTree(child, 0)) {
      setTimeout(() => endProcess(child), LEFTOVER_MS).unref();
    } else {
      owned.delete(child);
    }
  });
}

/** Settles when the process has ended and its output is read. Fails when it could not be started. */
export function whenEnded(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    child.on('error', (error) => {
      if (child.pid === undefined) reject(error);
    });
    child.once('close', () => resolve());
    child.once('exit', () => {
      // One more turn: after a long pause of the event loop the last output still waits to be read.
      setTimeout(() => setImmediate(resolve), LAST_OUTPUT_MS).unref();
    });
  });
}

/** Ends a process and all that it started: asked first, forced after `FORCED_END_MS`. */
export function endProcess(child: ChildProcess): void {
  if (!signalTree(child, 'SIGTERM')) {
    owned.delete(child);
    return;
  }
  setTimeout(() => {
    signalTree(child, 'SIGKILL');
    if (child.exitCode !== null || child.signalCode !== null) owned.delete(child);
  }, FORCED_END_MS).unref();
}

/** Ends all processes but the independent ones. What doesn't heed it is forced, latest at our exit. */
export function endAllProcesses(): void {
  for (const child of owned) endProcess(child);
}

process.on('exit', () => {
  for (const child of owned) {
    if (isWindows) spawnSync(...endTreeOnWindows(child), { windowsHide: true, timeout: 2_000 });
    else signalTree(child, 'SIGKILL');
  }
});

/** False when there is nothing left to signal. Signal 0 only asks. */
function signalTree(child: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  if (!owned.has(child)) return child.kill(signal);
  if (isWindows) {
    spawn(...endTreeOnWindows(child), { windowsHide: true, stdio: 'ignore' }).on('error', () =>
      child.kill(),
    );
    return true;
  }
  try {
    return process.kill(-Number(child.pid), signal);
  } catch {
    return false;
  }
}

/** Windows has no signals: a console program there can only be forced. */
function endTreeOnWindows(child: ChildProcess): [string, string[]] {
  return [windowsProgram('taskkill.exe'), ['/t', '/f', '/pid', String(child.pid)]];
}
