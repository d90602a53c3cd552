/**
 * What `npm start` runs. The user waits for `start.ts`, which as one file is ready half a second
 * sooner than when tsx reads and translates each of its modules.
 */
import path from 'node:path';
import { build, stop } from 'esbuild';

await build({
  absWorkingDir: path.resolve(import.meta.dirname, '..'),
  entryPoints: ['scripts/start.ts'],
  outdir: 'app/dist/scripts',
  bundle: true,
  // So that the tools that build the app are loaded only when something has changed.
  splitting: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  packages: 'external',
});
await stop();
await import('../app/dist/scripts/start.js');
