/** Spawns and kills all child processes of the app. */
import { spawn, spawnSync, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { guardProcess } from './orphan-guard';
import { buildCmdArguments, runsThroughCmd, windowsProgram } from './windows-command-line';

/** The grace period between asking a process to terminate and killing it. */
export const FORCED_END_MS = 2_000;
/** How long a process's descendants may keep running after it exits. */
const LEFTOVER_MS = 250;
/** How long to wait for output after the exit, when another process holds the pipes open. */
export const LAST_OUTPUT_MS = 500;

const isWindows = process.platform === 'win32';

export interface StartOptions extends Pick<SpawnOptions, 'cwd' | 'env' | 'stdio'> {
  /**
   * For browsers, terminals and their launchers: the process and its descendants may outlive the
   * app. Otherwise descendants are killed with the process, and at the latest with the app. Windows
   * kills what Node itself has started in any case, so there only the descendants outlive the app.
   */
  independent?: boolean;
}

/** The processes to kill at exit, each tracked until all its descendants are gone. */
const owned = new Set<ChildProcess>();

/**
 * Spawns a process without a window. If that fails, it has no `pid` and emits `error`, so the
 * caller must listen for that.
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
      // Its own process group: our signals reach the whole group, and Ctrl+C reaches only us.
      detached: !isWindows,
    },
  );
  // A process may exit before reading its input; its exit status reports any failure.
  child.stdin?.on('error', () => {});
  if (!independent && child.pid !== undefined) own(child);
  return child;
}

function own(child: ChildProcess): void {
  owned.add(child);
  guardProcess(child.pid!, true);
  child.once('exit', () => {
    if (!isWindows && signalTree(child, 0)) {
      setTimeout(() => endProcess(child), LEFTOVER_MS).unref();
    } else {
      disown(child);
    }
  });
}

function disown(child: ChildProcess): void {
  if (owned.delete(child)) guardProcess(child.pid!, false);
}

/**
 * Resolves when the process has exited and its output is read. Rejects if it couldn't be spawned.
 */
export function whenEnded(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    child.on('error', (error) => {
      if (child.pid === undefined) reject(error);
    });
    child.once('close', () => resolve());
    child.once('exit', () => {
      // One more event-loop turn: after a long stall, the last output may still be unread.
      setTimeout(() => setImmediate(resolve), LAST_OUTPUT_MS).unref();
    });
  });
}

const ended = new WeakSet<ChildProcess>();

/** Whether `endProcess` was called. On Windows, the exit status doesn't show it. */
export function wasEnded(child: ChildProcess): boolean {
  return ended.has(child);
}

/** Terminates a process tree, and kills it after `FORCED_END_MS`. */
export function endProcess(child: ChildProcess): void {
  ended.add(child);
  if (!signalTree(child, 'SIGTERM')) {
    disown(child);
    return;
  }
  setTimeout(() => {
    signalTree(child, 'SIGKILL');
    if (child.exitCode !== null || child.signalCode !== null) disown(child);
  }, FORCED_END_MS).unref();
}

/**
 * Terminates all but the independent processes. Survivors are killed, at the latest when we exit.
 */
export function endAllProcesses(): void {
  for (const child of owned) endProcess(child);
}

process.on('exit', () => {
  for (const child of owned) {
    if (isWindows) spawnSync(...endTreeOnWindows(child), { windowsHide: true, timeout: 2_000 });
    else signalTree(child, 'SIGKILL');
  }
});

/** Returns false when no process is left. Signal 0 only tests for existence. */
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

/** Windows has no signals: a console program there can only be force-killed. */
function endTreeOnWindows(child: ChildProcess): [string, string[]] {
  return [windowsProgram('taskkill.exe'), ['/t', '/f', '/pid', String(child.pid)]];
}
