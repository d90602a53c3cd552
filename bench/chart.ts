/** Time from the data to the painted chart of 20,000 bars, in a real browser. */
import type { MarketBar } from '../app/shared/market-bars';
import { withBenchPage } from './chart/bench-page';

/**
 * The two numbers are read as milliseconds below: one for drawing all bars, one for a tick.
 */
interface BenchPage {
  draw(bars: MarketBar[], ticks: number): Promise<{ drawn: number; tick: number }>;
}

const RUNS = 7;
const BARS = 20_000;

await withBenchPage('chart', { width: 1200, height: 800 }, async (page) => {
  let price = 100;
  const bars = Array.from({ length: BARS }, (_, index): MarketBar => {
    const open = price;
    // The sine of a multiple of the index gives the same bars in every run. The floor of 1 keeps
    // prices positive, and each close is the next open.
    price = Math.max(1, price + Math.sin(index * 12.9898) * 0.2);
    const [low, high] = [Math.min(open, price) - 0.05, Math.max(open, price) + 0.05];
    // Minutes beyond 59 carry over into hours and days: index 600 becomes 00:30 on January 3.
    const date = new Date(Date.UTC(2025, 0, 2, 14, 30 + index)).toISOString();
    return { date, open, high, low, close: price, volume: 1000 + (index % 500) };
  });
  // The bars are copied into the page once and stay there behind the handle, so no run has to send
  // them again.
  const handle = await page.evaluateHandle((data) => data, bars);
  for (let run = 1; run <= RUNS; run += 1) {
    const times = await handle.evaluate((data) =>
      (globalThis as unknown as BenchPage).draw(data, 100),
    );
    console.log(
      `${BARS} bars drawn in ${Math.round(times.drawn)} ms, a tick in ${times.tick.toFixed(2)} ms`,
    );
  }
});
