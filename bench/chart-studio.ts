/** The chart studio in a real browser: a year of minutes, live updates, and memory over many loads. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build, preview } from 'vite';
import { openBrowser } from '../tests/helpers/browser';

const outDir = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const options = {
  configFile: false as const,
  root: path.join(import.meta.dirname, 'chart-studio'),
  logLevel: 'error' as const,
  plugins: [react(), tailwindcss()],
  build: { outDir, emptyOutDir: true },
  preview: { port: 0, host: '127.0.0.1' },
};
await build(options);
const server = await preview(options);
const browser = await openBrowser();
try {
  const page = await browser.newPage({ viewport: { width: 1440, height: 960 } });
  const devtools = await page.context().newCDPSession(page);
  await page.exposeFunction('measureHeapBytes', async () => {
    await devtools.send('HeapProfiler.collectGarbage');
    return (await devtools.send('Runtime.getHeapUsage')).usedSize;
  });
  await page.goto(server.resolvedUrls!.local[0]!);
  console.table(await page.evaluate('measure()'));
} finally {
  await browser.close();
  await server.close();
  await rm(outDir, { recursive: true, force: true });
}
