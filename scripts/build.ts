/** Builds what runs: the server and the desktop process into app/dist, the page into app/build. */
import path from 'node:path';
import { build as bundle, type BuildOptions } from 'esbuild';
import { build as buildWithVite } from 'vite';
import { findAppRoot } from '../app/platform/app-root';
import manifest from '../package.json' with { type: 'json' };

const root = path.dirname(findAppRoot());

/** Of many small files, which would take the start a tenth of a second to find and read. */
const bundledPackages = ['jose', 'zod'];
const otherPackages = Object.keys(manifest.dependencies).filter(
  (name) => !bundledPackages.includes(name),
);

export async function buildServer(folder = path.join(root, 'app/dist')): Promise<void> {
  const common: BuildOptions = {
    absWorkingDir: root,
    outdir: folder,
    bundle: true,
    logLevel: 'warning',
  };
  await Promise.all([
    bundle({
      ...common,
      entryPoints: { server: 'app/server.ts', 'desktop/main': 'app/desktop/main.ts' },
      splitting: true,
      format: 'esm',
      platform: 'node',
      target: 'node20',
      external: ['electron', ...otherPackages],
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

/** Empties the folder first. */
export async function buildPage(folder = path.join(root, 'app/build')): Promise<void> {
  await buildWithVite({
    configFile: path.join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: folder },
  });
}

if (process.argv[1] === import.meta.filename) await Promise.all([buildServer(), buildPage()]);
