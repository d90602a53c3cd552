/**
 * A whole trading day on the home screen, from before the premarket until after the evening
 * session, with a fast clock for the market, the server, its scripts and the page. Every hour, the
 * user selects each symbol; then the memory of page and server is printed, and rows whose price
 * differs from the market's. Takes 26 minutes; twice as long with `--speed 20`.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { formatEtTimestamp } from '../app/shared/market-time';
import { startAppInBrowser } from '../tests/helpers/app-in-browser';
import { startMovedClock } from '../tests/helpers/moved-clock';
import { openSignedInPage } from '../tests/helpers/signed-in-page';

const { values } = parseArgs({ options: { speed: { type: 'string', default: '40' } } });
const HOURS = 17;
/** Tolerated price difference as a fraction, because symbols move during the comparison. */
const TOLERANCE = 0.003;

const symbols = `
AAPL AMD AMZN BTC-USD GOOG INTC META MSFT MU NFLX NVDA ORCL PLTR QUIET SPY TSLA UBER WMT XOM`
  .trim()
  .split(/\s+/);

/** A Wednesday, a quarter of an hour before the premarket opens. */
const from = Date.parse('2026-12-16T03:45:00-05:00');
const speed = Number(values.speed);
const clock = startMovedClock(from, speed);
const { now } = clock;

const { feed, server, browser, stop } = await startAppInBrowser(
  { now },
  { cloud: { now }, env: clock.env },
);

function findWrongRows(rows: string[]): string[] {
  return symbols.filter((symbol) => {
    const row = rows.find((text) => text.startsWith(symbol)) ?? '';
    const prices = [...row.matchAll(/\$([\d,.]+)/g)].map(([, price]) =>
      Number(price!.replaceAll(',', '')),
    );
    const { price } = feed.market.quote(feed.market.find(symbol)!, now()).trade;
    return !prices.some((shown) => Math.abs(shown / price - 1) < TOLERANCE);
  });
}

try {
  const page = await openSignedInPage(browser, server.url, {
    watchlist: symbols,
    scripts: [clock.script],
  });
  let interruptions = 0;
  page.on('console', (message) => {
    if (message.text().includes('Socket disconnected')) interruptions += 1;
  });
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Performance.enable');

  for (let hour = 1; hour <= HOURS; hour += 1) {
    await wait(Math.max(0, from + hour * 3_600_000 - now()) / speed);
    const rows = page.locator('main ul li');
    const wrong = findWrongRows(await rows.allInnerTexts());
    for (const row of await rows.all()) await row.getByRole('button').first().click();
    await devTools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devTools.send('Performance.getMetrics');
    const read = (name: string) => metrics.find((metric) => metric.name === name)!.value;
    const serverKilobytes = Number(
      execFileSync('ps', ['-o', 'rss=', '-p', String(server.getPid())]),
    );
    console.log(
      `${formatEtTimestamp(now())}: page ${(read('JSHeapUsedSize') / 1e6).toFixed(1)} MB, ` +
        `${read('Nodes')} nodes, ${read('JSEventListeners')} listeners; ` +
        `server ${Math.round(serverKilobytes / 1e3)} MB; ` +
        `${interruptions} interruptions; off the market: ${wrong.join(', ') || 'none'}`,
    );
  }
} finally {
  await stop();
}
