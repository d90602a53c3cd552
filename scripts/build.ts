/** Builds what runs: the server and the desktop process into app/dist, the page into app/build. */
import path from 'node:path';
import { build as bundle } from 'esbuild';
import { build as buildPage } from 'vite';

const root = path.resolve(import.meta.dirname, '..');

export async function buildServer(): Promise<void> {
  await bundle({
    absWorkingDir: root,
    entryPoints: { server: 'app/server.ts', 'desktop/main': 'app/desktop/main.ts' },
    outdir: 'app/dist',
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node20',
    packages: 'external',
    sourcemap: true,
    logLevel: 'warning',
  });
}

export async function buildAll(): Promise<void> {
  await Promise.all([
    buildServer(),
    buildPage({ configFile: path.join(root, 'vite.config.ts'), logLevel: 'warn' }),
  ]);
}

if (process.argv[1] === import.meta.filename) await buildAll();
