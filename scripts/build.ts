/** Builds what runs: the server and the desktop process into app/dist, the page into app/build. */
import path from 'node:path';
import { build as bundle, type BuildOptions } from 'esbuild';
import { build as buildWithVite } from 'vite';

const root = path.resolve(import.meta.dirname, '..');

const common: BuildOptions = {
  absWorkingDir: root,
  outdir: 'app/dist',
  bundle: true,
  logLevel: 'warning',
};

export async function buildServer(): Promise<void> {
  await Promise.all([
    bundle({
      ...common,
      entryPoints: { server: 'app/server.ts', 'desktop/main': 'app/desktop/main.ts' },
      splitting: true,
      format: 'esm',
      platform: 'node',
      target: 'node20',
      packages: 'external',
      sourcemap: true,
    }),
    // Scripts that the app's window runs in its pages: each is one file and can import nothing.
    bundle({
      ...common,
      entryPoints: {
        'desktop/electron-preload': 'app/desktop/hosts/electron-preload.ts',
        'desktop/chromium-page': 'app/desktop/hosts/chromium-page.ts',
      },
      outExtension: { '.js': '.cjs' },
      format: 'iife',
      platform: 'node',
      target: 'es2022',
      external: ['electron'],
    }),
  ]);
}

export async function buildPage(): Promise<void> {
  await buildWithVite({ configFile: path.join(root, 'vite.config.ts'), logLevel: 'warn' });
}

if (process.argv[1] === import.meta.filename) await Promise.all([buildServer(), buildPage()]);
