/** Two windows of one browser share watchlist, drawings and alerts. */
import type { Page } from 'playwright-core';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { startAppInBrowser } from './helpers/app-in-browser';
import { openSignedInPage } from './helpers/signed-in-page';

const now = new Date().toISOString();
/** All of them fire at the same price. */
const alerts = ['a1', 'a2', 'a3'].map((id) => ({
  id,
  symbol: 'BTC-USD',
  title: 'Any price',
  triggerSummary: 'There is a price.',
  timeframe: '1 min',
  requiredConditions: [],
  idealConditions: [],
  warnings: [],
  code: `module.exports = { evaluate: (context) => ({ matched: context.price > 0, signal: 'long' }) };`,
  status: 'active',
  createdAt: now,
  updatedAt: now,
  expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
}));

const { server, browser, stop } = await startAppInBrowser();
afterAll(stop);

async function openWindows(): Promise<[Page, Page]> {
  const context = await browser.newContext({ viewport: { width: 1440, height: 960 } });
  onTestFinished(() => context.close());
  await context.addInitScript(`
    window.shown = [];
    window.nimbrelNotifications = {
      show: async ({ tag }) => (window.shown.push(tag), { ok: true }),
    };
  `);
  const first = await openSignedInPage(context, server.url, { watchlist: ['BTC-USD', 'ETH-USD'] });
  await row(first, 'BTC-USD').waitFor();
  const second = await context.newPage();
  await second.goto(server.url);
  await row(second, 'BTC-USD').waitFor();
  return [first, second];
}

const row = (page: Page, symbol: string) =>
  page.getByRole('button', { name: new RegExp(`^${symbol}`) });

async function add(page: Page, symbol: string): Promise<void> {
  await page.getByPlaceholder('Add symbol...').fill(symbol);
  await page.keyboard.press('Enter');
}

test('concurrent additions are merged, and a removed symbol stays removed', async () => {
  const windows = await openWindows();
  await Promise.all([add(windows[0], 'SOL-USD'), add(windows[1], 'XRP-USD')]);
  for (const page of windows) {
    for (const symbol of ['BTC-USD', 'ETH-USD', 'SOL-USD', 'XRP-USD']) {
      await row(page, symbol).waitFor();
    }
  }
  await windows[1].getByRole('button', { name: 'Remove SOL-USD' }).click({ force: true });
  await row(windows[0], 'SOL-USD').waitFor({ state: 'detached' });
  await add(windows[0], 'DOGE-USD');
  await row(windows[1], 'DOGE-USD').waitFor();
  expect(await row(windows[1], 'SOL-USD').count()).toBe(0);
});

test('an alert is shown once', async () => {
  const windows = await openWindows();
  await windows[0].evaluate(`
    localStorage.watchlist_copilot_alerts_v1 = ${JSON.stringify(JSON.stringify(alerts))};
    dispatchEvent(new Event('watchlist-copilot-alerts-change'));
  `);
  const readStatuses = async (page: Page) =>
    (
      JSON.parse(await page.evaluate('localStorage.watchlist_copilot_alerts_v1')) as typeof alerts
    ).map(({ status }) => status);
  for (const page of windows) {
    await expect.poll(() => readStatuses(page)).toEqual(['fired', 'fired', 'fired']);
  }
  const shown = await Promise.all(windows.map((page) => page.evaluate<string[]>('window.shown')));
  expect(shown.flat().sort()).toEqual(alerts.map(({ id }) => `copilot-alert-fired-${id}`));
});

test('signing out in one window ends the work of the other, too', async () => {
  const [first, second] = await openWindows();
  await first.goto(`${server.url}/ai-research`);
  await second.getByRole('button', { name: 'Account menu' }).click();
  await second.getByText('Sign out').click();
  await first.getByRole('button', { name: 'Continue with Google' }).waitFor();
});
