/** The server of a day. It can be killed at any moment; the next one finds its files. */
import fs from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { EventHub } from '../world/events';
import { createFetch } from '../world/fetch';
import { exchange, type HttpReply, type HttpRequest } from '../world/http-exchange';
import { defineProgram } from '../world/program';
import type { Computer } from '../day/computer';
import { createDayProvider } from '../market/provider';
import { createHelpers } from './helpers';
import type { startServer } from './program';
import { PYTHON } from './python';

const appFolder = path.resolve(import.meta.dirname, '../../../app');

const loadProgram = defineProgram<{ startServer: typeof startServer }>(
  path.join(import.meta.dirname, 'program.ts'),
  {
    platform: 'node',
    define: { 'import.meta.dirname': JSON.stringify(path.join(appFolder, 'platform')) },
  },
);

const realRequire = createRequire(import.meta.url);

/** Files are real, but written at once: how long a disk takes must not decide on what comes first. */
const promptFiles = {
  ...Object.fromEntries(
    Object.keys(fs.promises).map((name) => {
      const operation = fs[`${name}Sync` as keyof typeof fs] as (...given: unknown[]) => unknown;
      return [name, async (...given: unknown[]) => operation(...given)];
    }),
  ),
  open: async (file: string) => {
    const handle = fs.openSync(file, 'r');
    return {
      stat: async () => fs.fstatSync(handle),
      read: async (buffer: Buffer, offset: number, length: number, position: number) => ({
        buffer,
        bytesRead: fs.readSync(handle, buffer, offset, length, position),
      }),
      close: async () => fs.closeSync(handle),
    };
  },
};

export type DayServer = Awaited<ReturnType<typeof startDayServer>>;

export async function startDayServer(computer: Computer) {
  const { clock, folder, market, plan, simulation } = computer;
  const time = clock.createGlobals();
  const helpers = createHelpers(clock, computer.connect);
  const env = {
    ...computer.environment,
    QELT_DATA_ROOT: folder,
    HOME: folder,
    QELT_PYTHON_RUNNER: PYTHON,
  };
  const replaced: Record<string, unknown> = {
    'node:child_process': { spawn: helpers.spawn },
    'node:fs/promises': promptFiles,
    'node:timers/promises': {
      setTimeout: (delayMs: number) => new Promise((resolve) => time.setTimeout(resolve, delayMs)),
      setImmediate: () => new Promise((resolve) => time.setImmediate(resolve)),
    },
  };
  let isKilled = false;
  const askBroker = async (request: HttpRequest): Promise<HttpReply> => {
    try {
      return await computer.askBroker(request);
    } finally {
      // It would write into the files of the next server.
      if (isKilled) await new Promise(() => undefined);
    }
  };
  const run = await loadProgram();
  const { startServer } = run({
    ...time,
    require: (name: string) => replaced[name] ?? (realRequire(name) as unknown),
    process: Object.create(process, {
      env: { value: env },
      on: { value: () => undefined },
      kill: { value: helpers.kill },
    }) as unknown,
    fetch: createFetch(askBroker),
  });
  const events = new EventHub();
  const { application, followSettings } = startServer({
    eventChannel: events as never,
    source: createDayProvider(market, time, simulation.takePrice),
    hasIbPrices: plan.hasIbPrices,
    simulationStores: simulation,
  });
  /** Ends the requests that wait for their reply. */
  const pending = new Set<() => void>();
  return {
    application,
    events,
    /** Resolves to null if it is killed before it has replied. */
    handle: (request: HttpRequest): Promise<HttpReply | null> =>
      new Promise((resolve) => {
        const end = () => resolve(null);
        pending.add(end);
        void exchange(application, request).then((reply) => {
          pending.delete(end);
          resolve(reply);
        });
      }),
    /** As after a save of the settings. */
    changeSettings(values: Record<string, string>): void {
      Object.assign(env, values);
      followSettings();
    },
    /** Nothing of it runs any more, and nobody gets a reply. */
    kill(): void {
      isKilled = true;
      time.stop();
      helpers.endAll();
      events.engine.close();
      pending.forEach((end) => end());
    },
  };
}
