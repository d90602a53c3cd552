/** How long after its data a chart of 20,000 bars is on the screen of a real browser. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import { build, preview } from 'vite';
import type { MarketBar } from '../app/shared/market-bars';
import { openBrowser } from '../tests/helpers/browser';

interface BenchPage {
  draw(bars: MarketBar[], ticks: number): Promise<{ drawn: number; tick: number }>;
}

const RUNS = 7;
const BARS = 20_000;

const outDir = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const options = {
  configFile: false as const,
  root: path.join(import.meta.dirname, 'chart'),
  logLevel: 'warn' as const,
  plugins: [tailwindcss()],
  build: { outDir, emptyOutDir: true },
  preview: { port: 0, host: '127.0.0.1' },
};
await build(options);
const server = await preview(options);
const browser = await openBrowser();
try {
  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
  await page.goto(server.resolvedUrls!.local[0]!);

  let price = 100;
  const bars = Array.from({ length: BARS }, (_, index): MarketBar => {
    const open = price;
    price = Math.max(1, price + Math.sin(index * 12.9898) * 0.2);
    const [low, high] = [Math.min(open, price) - 0.05, Math.max(open, price) + 0.05];
    const date = new Date(Date.UTC(2025, 0, 2, 14, 30 + index)).toISOString();
    return { date, open, high, low, close: price, volume: 1000 + (index % 500) };
  });
  const handle = await page.evaluateHandle((data) => data, bars);
  for (let run = 1; run <= RUNS; run += 1) {
    const times = await handle.evaluate((data) =>
      (globalThis as unknown as BenchPage).draw(data, 100),
    );
    console.log(
      `${BARS} bars drawn in ${Math.round(times.drawn)} ms, a tick in ${times.tick.toFixed(2)} ms`,
    );
  }
} finally {
  await browser.close();
  await server.close();
  await rm(outDir, { recursive: true, force: true });
}
