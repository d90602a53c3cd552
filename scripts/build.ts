/** Builds the server and the desktop process into app/dist, and the page into app/build. */
import path from 'node:path';
import { build as bundle, type BuildOptions } from 'esbuild';
import { build as buildWithVite } from 'vite';
import { findAppRoot } from '../app/platform/app-root';
import manifest from '../package.json' with { type: 'json' };

const root = path.dirname(findAppRoot());

/** Packages of many small files, which would slow down every start if Node had to resolve them. */
const bundledPackages = ['express', 'jose', 'socket.io', 'zod'];
const otherPackages = Object.keys(manifest.dependencies).filter(
  (name) => !bundledPackages.includes(name),
);

/** Bundled CommonJS packages load Node's modules with `require`, which ES modules lack. */
const requireShim = `import { createRequire as createRequireForBundle } from 'node:module';
const require = createRequireForBundle(import.meta.url);`;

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
      banner: { js: requireShim },
    }),
    // Scripts injected into the window's pages. Each is a single file, because it can't import.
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
