import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { vi } from 'vitest';
import { endProcess, startProcess, whenEnded } from '../../app/platform/child-process';
import { joinWindow, writeBrowserWithPort } from './browser-with-port';
import { findFreePort } from './free-port';

const root = path.resolve(import.meta.dirname, '../..');

/** Starts `window-program` with the origin's page and connects to the window that it opens. */
export async function openDesktopWindow(origin: string, env: NodeJS.ProcessEnv) {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-window-'));
  const port = await findFreePort();
  const browser = writeBrowserWithPort(folder, port);
  const program = startProcess(
    process.execPath,
    ['--import', 'tsx', path.join(import.meta.dirname, 'window-program.ts')],
    {
      cwd: root,
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      env: {
        PATH: process.env['PATH'],
        HOME: folder,
        NIMBREL_ROOT: root,
        NIMBREL_BROWSER: browser,
        PAGE_ORIGIN: origin,
        USER_DATA: folder,
        ...env,
      },
    },
  );
  const ended = whenEnded(program);
  const journal: string[] = [];
  program.on('message', (line: string) => journal.push(line));

  const noted = (line: string, times = 1) =>
    vi.waitFor(
      () => {
        const found = journal.filter((entry) => entry === line).length;
        if (found < times) throw new Error(`"${line}" is missing in: ${journal.join(', ')}`);
      },
      { interval: 20 },
    );

  await Promise.race([
    noted('loaded'),
    ended.then(() => Promise.reject(new Error('The program ended.'))),
  ]);

  return {
    folder,
    port,
    program,
    ended,
    noted,
    tell: (...command: ['host' | 'window', string, ...unknown[]]) => program.send(command),

    join: () => joinWindow(port, origin),
    async stop(): Promise<void> {
      endProcess(program);
      await ended;
      await rm(folder, { recursive: true, force: true });
    },
  };
}

export type TestWindow = Awaited<ReturnType<typeof openDesktopWindow>>;
