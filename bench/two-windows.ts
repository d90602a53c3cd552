/**
 * Two windows of one browser with 70 symbols and a strategy on all of them, around the close: CPU
 * load, evaluations and writes of the watchlist per second and window.
 */
import type { CDPSession, Page } from 'playwright-core';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import { etTimeOf } from '../app/shared/market-time';
import { startAppInBrowser } from '../tests/helpers/app-in-browser';
import { startMovedClock } from '../tests/helpers/moved-clock';
import { symbols as allSymbols } from './watchlist/symbols';

/**
 * Opens two pages in one browser context, so they share `localStorage` and with it the watchlist.
 * A script injected into each page moves its clock, seeds the list and counts writes, while the
 * strategy counts its own evaluations on `Math`. These counters only grow, so each step reads both
 * pages and divides the difference from the previous reading by the real time between them. The
 * clock starts 130 seconds before 16:00 and the steps wait 160 seconds in total.
 */
const SYMBOLS = 70;
const STEPS = 8;
const STEP_SECONDS = 20;

const strategy: ClientStrategyDocument = {
  id: 'bench',
  name: 'Counts its evaluations',
  status: 'active',
  runScope: 'watchlist',
  // The page's globals are hidden from strategies, except those of the language.
  code: `module.exports = {
    metadata: { name: 'Counts its evaluations', evaluationCadence: 'tick' },
    evaluate: () => { Math.evaluations = (Math.evaluations || 0) + 1; return { matched: false }; },
  };`,
};

interface Counts {
  /** Real time in milliseconds. */
  time: number;
  /** CPU time of the main thread in milliseconds. */
  busy: number;
  evaluations: number;
  writes: number;
}

/**
 * Needs `Performance.enable` on the session first. `TaskDuration` is a running total in seconds,
 * hence the factor of 1000.
 */
async function readCounts(page: Page, devTools: CDPSession): Promise<Counts> {
  const { metrics } = await devTools.send('Performance.getMetrics');
  const busy = metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  // The fallback covers a page where the strategy has not run yet; `undefined` would turn the
  // rates into NaN.
  const [evaluations, writes] = await page.evaluate<[number, number]>(
    '[Math.evaluations || 0, window.writes]',
  );
  return { time: performance.now(), busy, evaluations, writes };
}

/** A Wednesday. */
const clock = startMovedClock(Date.parse('2026-12-16T15:57:50-05:00'));
const { now } = clock;
const { server, browser, stop } = await startAppInBrowser(
  { now },
  { cloud: { now }, env: clock.env },
);
try {
  await server.call(`/api/client-strategies/${strategy.id}`, { method: 'PUT', body: strategy });
  const context = await browser.newContext({ viewport: { width: 1440, height: 960 } });
  // Runs before the page's own scripts. `??=` leaves a list that is already stored, so the second
  // window does not reset it. `setItem` is wrapped on the prototype and still called with the
  // original `this`, so the page's storage keeps working.
  await context.addInitScript(`
    ${clock.script}
    localStorage.trading_watchlist ??= '${JSON.stringify(allSymbols.slice(0, SYMBOLS))}';
    window.writes = 0;
    const { setItem } = Storage.prototype;
    Storage.prototype.setItem = function (key, text) {
      if (key === 'trading_watchlist') window.writes += 1;
      return setItem.call(this, key, text);
    };
  `);
  const windows: { page: Page; devTools: CDPSession; before: Counts }[] = [];
  for (let index = 0; index < 2; index += 1) {
    const page = await context.newPage();
    await page.goto(server.url);
    const signIn = page.getByRole('button', { name: 'Continue with Google' });
    // Either the sign-in button or the price text may come first, as the second window shares the
    // first one's cookies. `isVisible` does not wait, so it is asked only after one of them has
    // appeared.
    await signIn.or(page.getByText(/^C \$/)).first().waitFor();
    if (await signIn.isVisible()) await signIn.click();
    await page.getByText(/^C \$/).waitFor();
    const devTools = await context.newCDPSession(page);
    // With `threadTicks`, task durations count CPU time instead of elapsed time. The baseline is
    // read right after, so loading the page is not part of the first step.
    await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
    windows.push({ page, devTools, before: await readCounts(page, devTools) });
  }
  for (let step = 0; step < STEPS; step += 1) {
    await windows[0]!.page.waitForTimeout(STEP_SECONDS * 1000);
    const texts: string[] = [];
    for (const window of windows) {
      const { before, page, devTools } = window;
      const counts = await readCounts(page, devTools);
      // For example, 5,000 ms busy in 20,000 ms is 250 ms a second, which the division by 10 below
      // prints as 25 %.
      const perSecond = (name: keyof Counts) =>
        ((counts[name] - before[name]) / (counts.time - before.time)) * 1000;
      texts.push(
        `${Math.round(perSecond('busy') / 10)} % busy, ` +
          `${Math.round(perSecond('evaluations'))} evaluations and ` +
          `${perSecond('writes').toFixed(1)} writes a second`,
      );
      // Moves the baseline on, so the next line covers its own step and not the whole run.
      window.before = counts;
    }
    console.log(`${etTimeOf(clock.now())}: ${texts.join(' | ')}`);
  }
} finally {
  await stop();
}
