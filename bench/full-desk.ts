/**
 * A desk after two years of daily use, shortly after the open, with histories that take 0.4 s each:
 * how long an order takes from the click to the server's reply, how long requests wait in the
 * browser, and how old the prices are that strategies see on a computer a quarter as fast.
 * `--symbols 100` measures one size of watchlist.
 */
import { createServer } from 'node:http';
import { parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import { listenOnLoopback } from '../app/platform/listening';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import { startAppInBrowser } from '../tests/helpers/app-in-browser';
import { startMovedClock } from '../tests/helpers/moved-clock';
import { openSignedInPage } from '../tests/helpers/signed-in-page';
import { listSymbols, writeFullDesk } from './full-desk/files';

const { values } = parseArgs({
  options: {
    symbols: { type: 'string', multiple: true, default: ['100', '300'] },
    slowdown: { type: 'string', default: '4' },
  },
});
const HISTORY_MS = 400;
/** Until strategies have the histories of all symbols. */
const MAX_LOAD_MS = 120_000;

/** Prices are above those of histories, and tell when they were sent: a cent is 10 ms. */
const LOWEST_PRICE = 1_000;
const PRICE_CYCLE_MS = 600_000;

const observer: ClientStrategyDocument = {
  id: 'observer',
  name: 'Notes how old each price is',
  status: 'active',
  runScope: 'watchlist',
  // The page's globals are hidden from strategies, except those of the language.
  code: `module.exports = {
    metadata: { name: 'Notes how old each price is', evaluationCadence: 'tick' },
    evaluate: ({ symbol, price }) => {
      const sentAt = (price - ${LOWEST_PRICE}) * 1000;
      const age = (Date.now() - sentAt) % ${PRICE_CYCLE_MS};
      Math.ages ||= {};
      if (sentAt >= 0) (Math.ages[symbol] ||= []).push(Math.round(age));
      return { matched: false };
    },
  };`,
};

async function timeOrder(page: Page): Promise<number> {
  const button = page.getByRole('button', { name: 'Route Buy Order' });
  await button.click({ trial: true });
  const reply = page.waitForResponse((response) => response.url().endsWith('/api/manual-orders'));
  const startedAt = performance.now();
  await button.click();
  await (await reply).finished();
  return performance.now() - startedAt;
}

/** In milliseconds. One that was given up has no start. */
const longestWait = `Math.max(
  ...performance.getEntriesByType('resource')
    .map(({ startTime, requestStart, responseEnd }) => (requestStart || responseEnd) - startTime),
)`;

const inSeconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;

async function measure(count: number): Promise<void> {
  /** A Wednesday. */
  const clock = startMovedClock(Date.parse('2026-12-16T09:35:00-05:00'));
  const { now } = clock;
  let source = '';
  const slowSource = createServer(({ url }, response) => {
    const answer = async () => {
      const reply = await fetch(`${source}${url}`);
      response.writeHead(reply.status).end(await reply.text());
    };
    setTimeout(() => void answer().catch(() => response.destroy()), HISTORY_MS);
  });
  const address = `http://127.0.0.1:${await listenOnLoopback(slowSource, 0)}`;
  const { feed, server, browser, stop } = await startAppInBrowser(
    { now },
    {
      cloud: { now },
      env: { ...clock.env, YAHOO_FINANCE_CHART_BASE: `${address}/v8/finance/chart` },
    },
  );
  source = feed.url;
  const quote = feed.market.quote.bind(feed.market);
  feed.market.quote = (instrument, at) => {
    const real = quote(instrument, at);
    const price = LOWEST_PRICE + (at % PRICE_CYCLE_MS) / 1000;
    return { ...real, trade: { ...real.trade, at, price } };
  };

  try {
    const symbols = listSymbols(count);
    writeFullDesk(server.folder, { symbols, strategy: observer, now: now() });
    const page = await openSignedInPage(browser, server.url, {
      watchlist: symbols,
      scripts: [clock.script, 'performance.setResourceTimingBufferSize(1e5)'],
    });
    page.setDefaultTimeout(120_000);
    await page.getByRole('tab', { name: 'Orders', exact: true }).click();
    const first = await timeOrder(page);
    await page.waitForTimeout(30_000);
    const later = await timeOrder(page);
    const waited = await page.evaluate<number>(longestWait);
    console.log(
      `${count} symbols: order after ${inSeconds(first)}, half a minute later after ` +
        `${inSeconds(later)}; longest wait of a request ${inSeconds(waited)}`,
    );

    const hasAll = `Object.keys(Math.ages || {}).length === ${count}`;
    await page
      .waitForFunction(hasAll, undefined, { timeout: MAX_LOAD_MS })
      .catch(() => console.log('  some histories have not been loaded yet'));
    const devTools = await page.context().newCDPSession(page);
    await devTools.send('Emulation.setCPUThrottlingRate', { rate: Number(values.slowdown) });
    await page.evaluate('Math.ages = {}');
    await page.waitForTimeout(30_000);
    const ages = await page.evaluate<number[]>('Object.values(Math.ages).flat()');
    ages.sort((a, b) => a - b);
    const [middle, oldest] = [ages[ages.length >> 1], ages.at(-1)];
    console.log(
      middle === undefined || oldest === undefined
        ? '  no prices seen in 30 s'
        : `  ages of ${ages.length} prices: middle ${inSeconds(middle)}, oldest ${inSeconds(oldest)}`,
    );
  } finally {
    await stop();
    slowSource.close();
  }
}

for (const count of values.symbols) await measure(Number(count));
