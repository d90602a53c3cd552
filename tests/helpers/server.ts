/** The assembled server in its own process, for end-to-end tests. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { io, type Socket } from 'socket.io-client';
import { endProcess, startProcess, whenEnded } from '../../app/platform/child-process';
import type { PageToServerEvents, ServerToPageEvents } from '../../app/shared/event-channel';
import { startCloudStandIn, type CloudOptions } from '../../stand-ins/cloud';
import { withoutRegistry } from '../../stand-ins/agent-tools';
import { findFreePort } from './free-port';
import { WAIT_TIMEOUT_MS } from './wait-timeout';

const root = path.resolve(import.meta.dirname, '../..');

export interface ServerOptions {
  /** Added to the port, folders and sign-in that every test server gets. */
  env?: NodeJS.ProcessEnv;
  /** Accounts and token lifetime of the local cloud. */
  cloud?: CloudOptions;
  /** False starts a new page with the first-run wizard. */
  skipsOnboarding?: boolean;
}

export interface Call {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  /** Replace the signed-in user's headers. */
  headers?: Record<string, string>;
}

/** Nothing of the test runner's own environment, which may contain the user's keys. */
export const ownEnvironment = (folder: string, port: number): NodeJS.ProcessEnv => ({
  PATH: process.env['PATH'],
  HOME: folder,
  PORT: String(port),
  QELT_DATA_ROOT: folder,
  QELT_ENV_FILE: path.join(folder, 'project.env'),
  QELT_SETTINGS_FILE: path.join(folder, 'settings.env'),
  NIMBREL_CREDENTIAL_SERVICE: path.basename(folder),
  BROKER_PROFILE: 'simulation',
  ...withoutRegistry,
});

/** Starts the built server and waits until it responds. The caller stops it. */
export async function startServer({
  env = {},
  cloud: cloudOptions,
  skipsOnboarding = true,
}: ServerOptions = {}) {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-server-'));
  const cloud = await startCloudStandIn(cloudOptions);
  const port = await findFreePort();
  const url = `http://127.0.0.1:${port}`;
  let output = '';

  async function launch() {
    const child = startProcess(process.execPath, ['app/dist/server.js'], {
      cwd: root,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...ownEnvironment(folder, port),
        FIREBASE_PROJECT_ID: cloud.projectId,
        FIREBASE_TOKEN_KEYS_URL: cloud.tokenKeysUrl,
        NIMBREL_LOCAL_CLOUD: JSON.stringify({
          ...cloud,
          serviceAccount: undefined,
          skipsOnboarding,
        }),
        ...env,
      },
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream!.setEncoding('utf8').on('data', (text: string) => (output += text));
    }
    const ended = whenEnded(child);
    const limit = Date.now() + WAIT_TIMEOUT_MS;
    while (!(await isReady())) {
      if (child.exitCode !== null || Date.now() > limit) {
        endProcess(child);
        await ended;
        throw new Error(`The server didn't start:\n${output}`);
      }
      await wait(50);
    }
    return { child, ended };
  }

  const isReady = () =>
    fetch(`${url}/api/health`).then(
      ({ ok }) => ok,
      () => false,
    );

  async function cleanUp(): Promise<void> {
    await cloud.stop();
    await rm(folder, { recursive: true, force: true });
  }

  let running = await launch().catch(async (error: unknown) => {
    await cleanUp();
    throw error;
  });
  const token = await cloud.issueIdToken();
  const connections: Socket<ServerToPageEvents, PageToServerEvents>[] = [];

  async function end(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    running.child.kill(signal);
    await running.ended;
    return running.child.exitCode;
  }

  return {
    url,
    /** The server's data folder. Deleted by `stop`. */
    folder,
    settingsFile: path.join(folder, 'settings.env'),
    /** Issues tokens that the server accepts. */
    cloud,
    getPid: () => running.child.pid!,
    getOutput: () => output,

    /** Sends a request as the signed-in user. A response that isn't JSON is returned as text. */
    async call(address: string, { method = 'GET', body, headers }: Call = {}) {
      const reply = await fetch(`${url}${address}`, {
        method,
        headers: {
          ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
          ...(headers ?? { Authorization: `Bearer ${token}` }),
        },
        ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      });
      const text = await reply.text();
      const isJson = reply.headers.get('content-type')?.includes('json');
      return { status: reply.status, body: isJson ? (JSON.parse(text) as unknown) : text };
    },

    /** Connects to the event channel like a page. */
    connect() {
      const connection: (typeof connections)[number] = io(url, { forceNew: true });
      connections.push(connection);
      return connection;
    },

    /** Sends a signal to the server and returns its exit code. */
    end,

    /** Restarts the server with the same folders, port and environment. */
    async restart(): Promise<void> {
      await end();
      running = await launch();
    },

    async stop(): Promise<void> {
      for (const connection of connections) connection.disconnect();
      await end();
      await cleanUp();
    },
  };
}

export type TestServer = Awaited<ReturnType<typeof startServer>>;
