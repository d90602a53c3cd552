/**
 * The page with hot reload on port 3020, and the API server on 5020, restarted on changes. Without
 * a Firebase project, both use a local cloud.
 */
import { spawn } from 'node:child_process';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { createServer } from 'vite';
import { readServerConfig } from '../app/server-core/config';
import { addLocalCloud } from '../app/server-core';
import { pointAtOwnCloud, runFolder, startCloudWhereNeeded } from './local-cloud';
import { applyProjectVariables } from './project-variables';

const root = path.resolve(import.meta.dirname, '..');

// The order matters from here on: the project's variables, then those of the local cloud, must be
// in place before the configuration is read and the API server inherits them.
applyProjectVariables();
const cloud = await startCloudWhereNeeded();
if (cloud) Object.assign(process.env, pointAtOwnCloud(cloud));
const { localCloud } = readServerConfig();

const page = await createServer({
  configFile: path.join(root, 'vite.config.ts'),
  plugins: [
    {
      name: 'local-cloud',
      transformIndexHtml: (html) => (localCloud ? addLocalCloud(html, localCloud) : html),
    },
  ],
});
await page.listen();

/**
 * `QELT_DATA_ROOT` stands before the spread, so a value from the environment wins; `PORT` stands
 * after it, so the server gets 5020 whatever the shell says.
 */
const apiServer = spawn(
  process.execPath,
  [fileURLToPath(import.meta.resolve('tsx/cli')), 'watch', 'app/server.ts'],
  {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { QELT_DATA_ROOT: runFolder, ...process.env, PORT: '5020' },
  },
);

/**
 * Killing the server also fires its `exit` handler below, so after a signal this runs twice. When
 * the server ends by itself, the same handler closes the page and the cloud.
 */
async function stop(): Promise<void> {
  apiServer.kill();
  await Promise.all([page.close(), cloud?.stop()]);
}

apiServer.once('exit', () => void stop());
process.once('SIGINT', () => void stop());
process.once('SIGTERM', () => void stop());

page.printUrls();
