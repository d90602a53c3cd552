import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import manifest from './package.json' with { type: 'json' };

// Told with usage, errors and support tickets.
process.env['VITE_APP_VERSION'] ??= manifest.version;

const pageRoot = path.join(import.meta.dirname, 'app/page');

export default defineConfig({
  root: pageRoot,
  // One file for the page's settings and the server's.
  envDir: path.join(import.meta.dirname, 'app'),
  publicDir: path.join(pageRoot, 'public'),
  plugins: [react(), tailwindcss()],
  build: {
    outDir: path.join(import.meta.dirname, 'app/build'),
    emptyOutDir: true,
    chunkSizeWarningLimit: 1500,
  },
  server: { port: 3020, strictPort: true, host: '127.0.0.1' },
});
