/** `npm start`: runs the configured app in its window. */
import { buildWhenStale } from './build-when-stale';
import { getElectron } from './electron-runtime';
import { pointAtOwnCloud, runFolder, startCloudWhereNeeded } from './local-cloud';
import { applyProjectVariables } from './project-variables';
import { runApp } from './run-app';

// Comes first because the following steps and the port below read process.env.
applyProjectVariables();
await buildWhenStale();
const cloud = await startCloudWhereNeeded();
if (cloud) console.log('No Firebase project is configured: you sign in on this computer alone.');

// The user's own QELT_DATA_ROOT replaces the default, while the local cloud's variables replace
// the user's.
process.exitCode = await runApp({
  env: { QELT_DATA_ROOT: runFolder, ...process.env, ...(cloud ? pointAtOwnCloud(cloud) : {}) },
  port: Number(process.env['PORT'] || 5020),
  getElectron: () => getElectron(runFolder),
});
// The app needs the cloud until it ends.
await cloud?.stop();
