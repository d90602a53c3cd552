/**
 * The research page in a real browser: time from the last response with bars to the painted quote.
 */
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { startSecStandIn } from '../stand-ins/sec';
import { openBrowser } from '../tests/helpers/browser';
import { startServer } from '../tests/helpers/server';
import { openSignedInPage } from '../tests/helpers/signed-in-page';

const TARGET_MS = 100;
/**
 * Neighbouring symbols have to differ. The measurement recognises a new quote by its leading
 * symbol, so a repeat would match the quote still on the page.
 */
const symbols = ['AAPL', 'MSFT', 'NVDA', 'AMD', 'TSLA', 'META', 'AMZN'];

/** Runs in the page. */
const measure = (symbol: string) => `new Promise((resolve) => {
  performance.clearResourceTimings();
  const observer = new MutationObserver(() => {
    const quote = document.querySelector('[aria-label=Quote]')?.textContent ?? '';
    if (!quote.startsWith('${symbol}') || !quote.includes('Snapshot as of')) return;
    observer.disconnect();
    // The chart asks for the 1D bars too. Taking the earlier reply errs on the slow side.
    const replies = performance.getEntriesByType('resource')
      .filter(({ name }) => name.includes('historical-bars/${symbol}'));
    const firstEnds = ['5+mins', '30+mins', '1+day'].map((size) =>
      Math.min(...replies.filter(({ name }) => name.includes(size)).map((reply) => reply.responseEnd)));
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - Math.max(...firstEnds))));
  });
  observer.observe(document.body, { subtree: true, childList: true, characterData: true });
})`;

const [feed, sec] = await Promise.all([startMarketFeedStandIn(), startSecStandIn()]);
const agents = installAgentToolStandIns();
const server = await startServer({
  env: { ...feed.environment, ...sec.environment, ...agents.env },
});
const browser = await openBrowser();
try {
  const page = await openSignedInPage(browser, `${server.url}/ai-research`);
  const times: number[] = [];
  for (const symbol of symbols) {
    await page.getByLabel('Ticker').fill(symbol);
    // The order in the array matters: the observer is requested before Enter is pressed. Both must
    // be pending together, since the evaluation resolves only after the quote that Enter brings,
    // and awaiting it first would hang.
    const [time] = await Promise.all([
      page.evaluate<number>(measure(symbol)),
      page.keyboard.press('Enter'),
    ]);
    times.push(Math.round(time));
  }
  // Sorting makes the last entry the slowest. With seven symbols, `7 >> 1` is 3, the fourth time
  // and thus the exact median; an even number would give the upper of the two middle times.
  times.sort((first, second) => first - second);
  console.log(
    `Quote painted after its bars: median ${times[times.length >> 1]} ms, ` +
      `slowest ${times.at(-1)} ms (target ${TARGET_MS} ms)`,
  );
} finally {
  await browser.close();
  await server.stop();
  agents.stop();
  await Promise.all([feed.stop(), sec.stop()]);
}
