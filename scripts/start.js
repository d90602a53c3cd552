/**
 * Entry point of `npm start`. Bundles `start.ts`, which then starts half a second faster than with
 * tsx.
 */
import path from 'node:path';
import { build, stop } from 'esbuild';

await build({
  absWorkingDir: path.resolve(import.meta.dirname, '..'),
  entryPoints: ['scripts/start.ts'],
  outdir: 'app/dist/scripts',
  bundle: true,
  // The build tools are loaded only if something has changed.
  splitting: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  packages: 'external',
});
await stop();
await import('../app/dist/scripts/start.js');
