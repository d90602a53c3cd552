/**
 * The chart studio in a real browser: a year of 1-minute bars, live updates, and memory over many
 * loads.
 */
import { withBenchPage } from './chart/bench-page';

await withBenchPage('chart-studio', { width: 1440, height: 960 }, async (page) => {
  const devtools = await page.context().newCDPSession(page);
  await page.exposeFunction('measureHeapBytes', async () => {
    await devtools.send('HeapProfiler.collectGarbage');
    return (await devtools.send('Runtime.getHeapUsage')).usedSize;
  });
  console.table(await page.evaluate('measure()'));
});
