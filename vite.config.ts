import { readFileSync } from 'node:fs';
import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import manifest from './package.json' with { type: 'json' };
import { helpCenter } from './scripts/help-center.ts';

// Told with usage, errors and support tickets.
process.env['VITE_APP_VERSION'] ??= manifest.version;

const pageRoot = path.join(import.meta.dirname, 'app/page');

/** The first text waits for its fonts, so they are fetched beside the page's code, not after it. */
const preloadFonts: Plugin = {
  name: 'preload-fonts',
  transformIndexHtml: (_html, { bundle = {} }) =>
    Object.keys(bundle)
      .filter((file) => /geist-(sans-latin-[4-7]|mono-latin-4)00.*\.woff2$/.test(file))
      .map((file) => ({
        tag: 'link',
        attrs: { rel: 'preload', href: `/${file}`, as: 'font', crossorigin: true },
      })),
};

/** Vite lists the licenses of bundled scripts, but not those of fonts. */
const fontLicenses: Plugin = {
  name: 'font-licenses',
  generateBundle() {
    for (const name of Object.keys(manifest.devDependencies)) {
      if (!name.startsWith('@fontsource/')) continue;
      const source = readFileSync(path.join(import.meta.dirname, 'node_modules', name, 'LICENSE'));
      this.emitFile({ type: 'asset', fileName: `licenses/${path.basename(name)}.txt`, source });
    }
  },
};

export default defineConfig({
  root: pageRoot,
  // One file for the page's settings and the server's.
  envDir: path.join(import.meta.dirname, 'app'),
  publicDir: path.join(pageRoot, 'public'),
  plugins: [react(), tailwindcss(), preloadFonts, fontLicenses, helpCenter()],
  build: {
    outDir: path.join(import.meta.dirname, 'app/build'),
    emptyOutDir: true,
    license: { fileName: 'licenses/libraries.md' },
    // The first script needs little of the strategy engine, but would get all of its index.
    rolldownOptions: {
      treeshake: { moduleSideEffects: [{ test: /page\/strategy-engine/, sideEffects: false }] },
    },
    // The HEIC decoder, which loads on demand, is one file of 3 MB.
    chunkSizeWarningLimit: 3200,
  },
  server: { port: 3020, strictPort: true, host: '127.0.0.1' },
});
