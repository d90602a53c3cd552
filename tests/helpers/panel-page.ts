import path from 'node:path';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import { build, preview } from 'vite';
import { dataRoot } from './own-data-root';
import type { TestServer } from './server';

const pageRoot = path.resolve(import.meta.dirname, '../../app/page');
const page = 'dev/trading-panels.html';
const outDir = path.join(dataRoot, 'page');
const common = { configFile: false, root: pageRoot, logLevel: 'warn' } as const;

/** Builds the development page of the trading panels. */
export async function buildPanelPage(): Promise<void> {
  await build({
    ...common,
    plugins: [react(), tailwindcss()],
    build: {
      outDir,
      minify: false,
      chunkSizeWarningLimit: 10_000,
      rolldownOptions: { input: path.join(pageRoot, page) },
    },
  });
}

/**
 * Serves the built page with a proxy to a test server, which authenticates all of its requests. The
 * caller stops it.
 */
export async function servePanelPage(server: TestServer) {
  const headers = {
    authorization: `Bearer ${await server.cloud.issueIdToken()}`,
    // The server accepts only its own origin.
    origin: server.url,
  };
  const proxy = {
    '/api': { target: server.url, headers },
    '/socket.io': { target: server.url, headers, ws: true },
  };
  const host = await preview({
    ...common,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1', proxy },
  });
  const { port } = host.httpServer.address() as { port: number };
  return {
    url: `http://127.0.0.1:${port}/${page}`,
    stop: () => host.close(),
  };
}
