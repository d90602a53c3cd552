/** Live prices on the home screen, through interruptions of every kind. */
import type { Browser, Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type { IdleControllerState } from '../app/shared/desktop-bridge';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { findFreePort } from './helpers/free-port';
import { startServer, type TestServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';

let feedPort: number;
let feed: MarketFeedStandIn;
let server: TestServer;
let browser: Browser;
let page: Page;
const logged: string[] = [];

beforeAll(async () => {
  feedPort = await findFreePort();
  feed = await startMarketFeedStandIn({ port: feedPort });
  server = await startServer({ env: feed.environment });
  browser = await openBrowser();
  const context = await browser.newContext({ viewport: { width: 1440, height: 960 } });
  context.on('console', (message) => logged.push(message.text()));
  const idleBridge = `window.nimbrelIdle = {
    getState: async () => ({}),
    onStateChange: (callback) => ((window.tellIdleState = callback), () => {}),
  }`;
  page = await openSignedInPage(context, server.url, {
    watchlist: ['BTC-USD', 'ETH-USD'],
    scripts: [idleBridge],
  });
  // With the pointer on the chart, it would show that bar's prices instead of live ones.
  await page.mouse.move(0, 0);
  await page.evaluate('window.isFirstVisit = true');
});
afterAll(async () => {
  await browser.close();
  await server.stop();
  await feed.stop();
});

const row = (symbol: string) => page.getByRole('button', { name: new RegExp(`^${symbol}`) });

/** OHLC values of the last bar on the chart. */
const chart = () => page.getByText(/^C \$/);

/** Waits until the element shows a price, and then a different one. */
async function expectLive(place: Locator): Promise<void> {
  await expect.poll(() => place.innerText()).toMatch(/\$\d/);
  const before = await place.innerText();
  await expect.poll(() => place.innerText()).not.toBe(before);
}

const tellIdleState = (state: Partial<IdleControllerState>) =>
  page.evaluate((state) => {
    (globalThis as unknown as { tellIdleState: (state: object) => void }).tellIdleState(state);
  }, state);

/** Price of the compared symbol, next to the chart's own. */
const comparison = () => page.getByText(/^ETH-USD \$/);

const expectFeed = (label: string, window = page) =>
  window.getByTitle(`Market Feed: ${label}`).first().waitFor();

afterEach(async () => expect(await page.evaluate('window.isFirstVisit')).toBe(true));

test('prices pause while nobody is looking, and continue after the computer has slept', async () => {
  await expectLive(row('BTC-USD'));
  await expectLive(chart());
  await page.getByPlaceholder('Compare').fill('eth-usd');
  await page.keyboard.press('Enter');
  await expectLive(comparison());
  await tellIdleState({ isUiDataSaverActive: true, wakeGeneration: 0 });
  const changes = async () => {
    const before = await row('BTC-USD').innerText();
    await page.waitForTimeout(2_000);
    return (await row('BTC-USD').innerText()) !== before;
  };
  await expect.poll(changes).toBe(false);

  await tellIdleState({ isUiDataSaverActive: false, wakeGeneration: 1 });
  for (const place of [row('BTC-USD'), row('ETH-USD'), chart(), comparison()]) {
    await expectLive(place);
  }
  expect(logged.filter((line) => line.includes('Restoring UI market data'))).toHaveLength(1);
});

test('reconnects to a lost server, and keeps changes made meanwhile', async () => {
  await server.end('SIGKILL');
  await expect.poll(() => logged.join('\n')).toContain('Socket disconnected');
  await expectFeed('Unavailable');
  await page.getByPlaceholder('Add symbol...').fill('sol-usd');
  await page.keyboard.press('Enter');
  await server.restart();
  for (const place of [row('BTC-USD'), row('SOL-USD'), chart()]) await expectLive(place);
  await expectFeed('Realtime');
});

test('recovers from a lost provider', async () => {
  await feed.stop();
  await expectFeed('Unavailable');
  await page.getByRole('button', { name: /notification/i }).click();
  await page.getByRole('link', { name: /Prices stand still: .*BTC-USD/ }).waitFor();
  await page.keyboard.press('Escape');
  // Adding a symbol meanwhile doesn't prove that the provider is back.
  await page.getByPlaceholder('Add symbol...').fill('doge-usd');
  await page.keyboard.press('Enter');
  await row('DOGE-USD').waitFor();
  await expectFeed('Unavailable');
  await row('BTC-USD').click();
  // This window shows no prices, and the provider has reported its outage before it opens.
  const second = await page.context().newPage();
  await second.goto(`${server.url}/settings`);
  await expectFeed('Unavailable', second);
  await second.close();
  feed = await startMarketFeedStandIn({ port: feedPort });
  for (const place of [row('BTC-USD'), row('SOL-USD'), chart()]) await expectLive(place);
  await expectFeed('Realtime');
});
