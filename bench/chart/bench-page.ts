/*
 * Makes a production build of a page in a temporary folder, serves it from this computer and hands
 * a loaded browser page to a callback. The build must end before the preview starts, since the
 * server reads the built files through the same options. The callback decides what is measured;
 * once it settles, even with an error, the browser, the server and the folder are cleared away in
 * that order.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import type { Page, ViewportSize } from 'playwright-core';
import { build, preview } from 'vite';
import { openBrowser } from '../../tests/helpers/browser';

/**
 * Builds the page in `bench/<folder>` for production and opens it in a real browser for `measure`.
 */
export async function withBenchPage(
  folder: string,
  viewport: ViewportSize,
  measure: (page: Page) => Promise<void>,
): Promise<void> {
  const outDir = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
  const options = {
    configFile: false as const,
    root: path.join(import.meta.dirname, '..', folder),
    logLevel: 'error' as const,
    plugins: [react(), tailwindcss()],
    build: { outDir, emptyOutDir: true },
    preview: { port: 0, host: '127.0.0.1' },
  };
  await build(options);
  const server = await preview(options);
  const browser = await openBrowser();
  try {
    const page = await browser.newPage({ viewport });
    await page.goto(server.resolvedUrls!.local[0]!);
    await measure(page);
  } finally {
    await browser.close();
    await server.close();
    await rm(outDir, { recursive: true, force: true });
  }
}
