import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { runToCompletion } from '../../platform/run-to-completion';
import { buildChildProcessEnv } from '../../python-runtime';
import type { DesktopHost } from '../hosts/host';

/** The system calls needed to find and start IB Gateway. Tests replace them. */
export interface GatewaySystem {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  homeFolder: string;
  /** Names of subfolders; empty if the folder can't be read. */
  listFolders(folder: string): Promise<string[]>;
  /** Modification time in epoch milliseconds; null for a missing file. */
  findModifiedAt(file: string): Promise<number | null>;
  openPath(file: string): Promise<void>;
  /** Rejects if the command can't be started, fails or times out. */
  run(command: string, args: string[], timeoutMs: number): Promise<void>;
  pause(durationMs: number): Promise<unknown>;
}

export function getGatewaySystem({ openPath }: Pick<DesktopHost, 'openPath'>): GatewaySystem {
  return {
    platform: process.platform,
    env: process.env,
    homeFolder: homedir(),
    openPath,
    pause: wait,

    async listFolders(folder) {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    },

    findModifiedAt: (file) =>
      stat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => null,
      ),

    async run(command, args, timeoutMs) {
      const result = await runToCompletion(command, args, {
        timeoutMs,
        env: buildChildProcessEnv(),
      });
      if (result.timedOut) throw new Error(`${command} took longer than ${timeoutMs} ms.`);
      if (result.exitCode !== 0) {
        const reason = result.stderr.trim() || result.stdout.trim();
        throw new Error(reason || `${command} ended with ${result.exitCode}.`);
      }
    },
  };
}
