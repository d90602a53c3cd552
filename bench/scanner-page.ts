/**
 * The scanner page in a real browser: time from a scan's response to its 20 painted rows, memory
 * over 200 details, and whether reduced motion stops the story's background.
 */
import { startAppInBrowser } from '../tests/helpers/app-in-browser';

const DETAILS = 200;

/** Runs in the page. Resolves with the milliseconds from the next reply to the paint of its rows. */
const timeRows = `new Promise((resolve) => {
  performance.clearResourceTimings();
  const observer = new MutationObserver(() => {
    if (!document.querySelector('tbody tr')) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => {
      const reply = performance.getEntriesByType('resource').find(({ name }) => name.includes('/scan?'));
      resolve(performance.now() - reply.responseEnd);
    }));
  });
  observer.observe(document.body, { subtree: true, childList: true });
})`;

/** Runs in the page. Opens each row until its chart has bars, and closes it. */
const openDetails = (count: number) => `(async () => {
  const until = async (test) => { do await new Promise(requestAnimationFrame); while (!test()); };
  for (let index = 0; index < ${count}; index += 1) {
    document.querySelectorAll('tbody tr')[index % 20].click();
    await until(() => document.querySelector('dialog canvas') && !document.querySelector('dialog [role=status]'));
    document.querySelector('[aria-label="Close (Esc)"]').click();
    await until(() => !document.querySelector('dialog'));
  }
})()`;

/** A whole extended session, so that the chart has bars on any day. */
const bars = Array.from({ length: 192 }, (_, index) => ({
  date: new Date(Date.UTC(2026, 2, 5, 9, index * 5)).toISOString(),
  open: 100,
  high: 102,
  low: 98,
  close: 100 + Math.sin(index),
  volume: 1000,
}));

const { server, browser, stop } = await startAppInBrowser({ alwaysOpen: true });
try {
  const page = await browser.newPage({ viewport: { width: 1440, height: 960 } });
  let releaseScan = () => {};
  const scanGate = new Promise<void>((resolve) => (releaseScan = resolve));
  await page.route('**/scanner/scan?*', (route) => scanGate.then(() => route.continue()));
  await page.route('**/ohlc-data/**', (route) =>
    route.fulfill({ json: { success: true, data: bars } }),
  );
  await page.route('**/scanner/detail/*', (route) =>
    route.fulfill({
      json: { success: true, data: { symbol: route.request().url().split('/').at(-1) } },
    }),
  );
  await page.goto(`${server.url}/stock-scanner`);
  await page.getByRole('button', { name: 'Continue with Google' }).click();

  await page.getByText('Market Story').waitFor();
  for (const reducedMotion of ['reduce', 'no-preference'] as const) {
    await page.emulateMedia({ reducedMotion });
    const count = await page.evaluate<number>(
      `document.getAnimations().filter((a) => a.animationName?.startsWith('regime')).length`,
    );
    console.log(`Backdrop animations with motion "${reducedMotion}": ${count}`);
  }

  await page.getByRole('button', { name: 'Continue to Scanner' }).click();
  const timing = page.evaluate<number>(timeRows);
  releaseScan();
  console.log(`20 rows painted ${(await timing).toFixed(0)} ms after the reply (target: 100)`);

  // Without a GPU, painting takes most of the time, and memory doesn't depend on it.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.setViewportSize({ width: 480, height: 240 });
  const devtools = await page.context().newCDPSession(page);
  for (let opened = 50; opened <= DETAILS; opened += 50) {
    await page.evaluate(openDetails(50));
    await devtools.send('HeapProfiler.collectGarbage');
    const { usedSize } = await devtools.send('Runtime.getHeapUsage');
    const { nodes } = await devtools.send('Memory.getDOMCounters');
    console.log(`After ${opened} details: ${(usedSize / 1e6).toFixed(1)} MB, ${nodes} nodes`);
  }
} finally {
  await stop();
}
