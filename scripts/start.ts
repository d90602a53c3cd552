/** `npm start`: the app as it is configured, in its window. */
import path from 'node:path';
import { readAuthConfig } from '../app/auth/config';
import { fillUnsetVariables, readEnvFile } from '../app/env-file';
import { createLogger } from '../app/platform/logger';
import { APP_ROOT } from '../app/python-runtime';
import { startCloudStandIn } from '../stand-ins/cloud';
import { buildWhenStale } from './build-when-stale';
import { getElectron } from './electron-runtime';
import { pointAtCloud } from './local-cloud';
import { runApp } from './run-app';

const runFolder = path.join(APP_ROOT, 'run');
fillUnsetVariables(process.env, readEnvFile(path.join(APP_ROOT, '.env')));
await buildWhenStale();

const { projectId } = readAuthConfig({
  appRoot: APP_ROOT,
  appFilesRoot: APP_ROOT,
  logger: createLogger('Auth'),
});
const cloud = projectId ? null : await startCloudStandIn({ folder: path.join(runFolder, 'cloud') });
if (cloud) console.log('No Firebase project is configured: you sign in on this computer alone.');

process.exitCode = await runApp({
  // What a run writes stays out of what ships.
  env: { QELT_DATA_ROOT: runFolder, ...process.env, ...(cloud ? pointAtCloud(cloud) : {}) },
  port: Number(process.env['PORT'] || 5020),
  getElectron: () => getElectron(runFolder),
});
await cloud?.stop();
