/** Client strategies and alerts on the home screen, with live prices and orders. */
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { AccountSnapshot, DailyTradesSnapshot } from '../app/shared/broker-records';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import { startAppInBrowser } from './helpers/app-in-browser';
import { startMiddayClock } from './helpers/moved-clock';
import { openSignedInPage } from './helpers/signed-in-page';

const clock = startMiddayClock();

const { server, browser, stop } = await startAppInBrowser({ seed: 1 }, { env: clock.env });
afterAll(stop);

/** Trades at any hour, so the test doesn't depend on the day. */
const symbol = 'BTC-USD';

/** Matches at every price while it has no position. */
const code = `module.exports = {
  metadata: { name: 'Always', evaluationCadence: 'tick' },
  evaluate: (context) => ({
    matched: context.bars.length > 5 && !context.position,
    summary: 'Above nothing at ' + context.price,
    signal: 'long',
  }),
};`;

const strategy: ClientStrategyDocument = {
  id: 'always',
  name: 'Always in',
  status: 'active',
  symbols: [symbol],
  code,
  definition: {
    executionMode: 'manual',
    entry: { enabled: true, side: 'buy', orderType: 'market', quantity: 1 },
  },
};

const now = new Date().toISOString();
const alert = {
  id: 'a1',
  symbol,
  title: 'Any price',
  triggerSummary: 'There is a price.',
  timeframe: '1 min',
  requiredConditions: [],
  idealConditions: [],
  warnings: [],
  code,
  status: 'active',
  createdAt: now,
  updatedAt: now,
  expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
};

const read = async <Reply>(address: string) => (await server.call(address)).body as Reply;

function openDesk(path = ''): Promise<Page> {
  const script = `
    window.shown = [];
    window.nimbrelNotifications = { show: async (notice) => (window.shown.push(notice), { ok: true }) };
    localStorage.watchlist_copilot_alerts_v1 ??= ${JSON.stringify(JSON.stringify([alert]))};
  `;
  const scripts = [clock.script, script];
  return openSignedInPage(browser, server.url + path, { watchlist: [symbol], scripts });
}

test('alerts are shown whatever screen is open', async () => {
  const page = await openDesk('/settings');
  await page.getByRole('heading', { name: 'Settings' }).first().waitFor();
  const notices = () => page.evaluate<{ title: string }[]>('window.shown');
  await expect
    .poll(async () => (await notices()).map(({ title }) => title))
    .toContain(`${symbol} · Copilot alert fired`);
});

test('approving a match submits one order, and an alert is shown once', async () => {
  await server.call(`/api/client-strategies/${strategy.id}`, { method: 'PUT', body: strategy });
  const page = await openDesk();
  const waiting = page.getByRole('region', { name: 'Strategy orders' });
  const card = waiting.getByRole('article', { name: `BUY 1 ${symbol}` });
  await card.waitFor();
  expect((await read<DailyTradesSnapshot>('/api/orders/daily-trades')).executions).toEqual([]);

  // The strategy keeps matching.
  await page.waitForTimeout(1_500);
  expect(await waiting.getByRole('article').count()).toBe(1);
  await card.getByRole('button', { name: 'Approve' }).dblclick();
  await waiting.waitFor({ state: 'detached' });
  await expect
    .poll(async () => (await read<AccountSnapshot>('/api/positions')).positions)
    .toMatchObject([{ symbol, position: 1 }]);
  await page.waitForTimeout(1_500);
  expect((await read<DailyTradesSnapshot>('/api/orders/daily-trades')).executions).toHaveLength(1);

  const notices = await page.evaluate<{ title: string }[]>('window.shown');
  const titles = notices.map(({ title }) => title).sort();
  expect(titles).toEqual([strategy.name, `${symbol} · Copilot alert fired`]);
  await page.reload();
  await page.getByText(symbol).filter({ visible: true }).first().waitFor();
  await page.waitForTimeout(3_000);
  expect(await page.evaluate('window.shown')).toEqual([]);
  expect(await waiting.count()).toBe(0);
});
