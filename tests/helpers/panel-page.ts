import path from 'node:path';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import { build, preview } from 'vite';
import type { TestServer } from './server';

const pageRoot = path.resolve(import.meta.dirname, '../../app/page');

/**
 * Builds a development page and serves it with a proxy to a test server, which authenticates all of
 * its requests. The caller stops it.
 */
export async function servePanelPage(server: TestServer, page: string) {
  const outDir = path.join(server.folder, 'page');
  const common = { configFile: false, root: pageRoot, logLevel: 'warn' } as const;
  await build({
    ...common,
    plugins: [react(), tailwindcss()],
    build: {
      outDir,
      emptyOutDir: false,
      minify: false,
      chunkSizeWarningLimit: 10_000,
      rolldownOptions: { input: path.join(pageRoot, page) },
    },
  });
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
