import { setTimeout as wait } from 'node:timers/promises';
import { noteAppWindow } from '../platform/app-window';
import { fetchServerId, servesFolder } from '../platform/server-instance';
import { APP_DATA_ROOT, APP_FILES_ROOT } from '../python-runtime';
import { AppError } from '../shared/errors';

const MAX_ATTEMPTS = 60;
const PAUSE_MS = 500;

export interface LocalServerOptions {
  port: string;
  /** Runs the server in this process. It starts listening soon after. */
  load: () => Promise<unknown>;
}

export function createLocalServer({ port, load }: LocalServerOptions) {
  const origin = `http://127.0.0.1:${port}`;
  let isOurs = false;

  /** Whether a server responds. Throws if it serves somebody else's data. */
  async function isServing(): Promise<boolean> {
    const id = await fetchServerId(port);
    if (id === null || servesFolder(id, APP_DATA_ROOT)) return id !== null;
    throw new AppError(
      `Port ${port} is in use by a Nimbrel of another user of this computer, or with another data folder. Close that one, or choose another port in the environment variable PORT.`,
    );
  }

  return {
    origin,
    /** Whether the server runs in this process. */
    isOurs: () => isOurs,

    /** Resolves once a server responds: a running one, else our own. */
    async ensure(): Promise<void> {
      if (await isServing()) return;
      process.env['PORT'] = port;
      noteAppWindow();
      process.chdir(APP_FILES_ROOT);
      try {
        await load();
        isOurs = true;
      } catch (error) {
        // A copy of the app that was opened at the same moment may have been faster.
        if (!(await isServing())) throw error;
      }
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
        if (await isServing()) return;
        await wait(PAUSE_MS);
      }
      throw new Error(`The local server did not become ready at ${origin}.`);
    },
  };
}
