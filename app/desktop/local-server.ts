import { setTimeout as wait } from 'node:timers/promises';
import { APP_FILES_ROOT } from '../python-runtime';

const ANSWER_TIMEOUT_MS = 1_000;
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

  async function answers(): Promise<boolean> {
    try {
      const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS);
      const reply = await fetch(`${origin}/api/health`, { signal });
      await reply.body?.cancel();
      return reply.ok;
    } catch {
      return false;
    }
  }

  return {
    origin,
    /** Whether the server runs in this process. */
    isOurs: () => isOurs,

    /** Resolves once a server responds: a running one, else our own. */
    async ensure(): Promise<void> {
      if (await answers()) return;
      process.env['PORT'] = port;
      process.chdir(APP_FILES_ROOT);
      await load();
      isOurs = true;
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
        if (await answers()) return;
        await wait(PAUSE_MS);
      }
      throw new Error(`The local server did not become ready at ${origin}.`);
    },
  };
}
