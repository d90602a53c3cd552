/** The copilot on the home screen, with the real server and the stand-ins' agents. */
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installAgentToolStandIns, type AgentToolStandIns } from '../stand-ins/agent-tools';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startServer, type TestServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';

let feed: MarketFeedStandIn;
let agents: AgentToolStandIns;
let server: TestServer;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  feed = await startMarketFeedStandIn();
  agents = installAgentToolStandIns();
  server = await startServer({
    env: { ...feed.environment, ...agents.env, BROKER_PROFILE: 'simulation' },
  });
  browser = await openBrowser();
  page = await openSignedInPage(browser, server.url, { watchlist: ['BTC-USD'] });
});
afterAll(async () => {
  await browser.close();
  await server.stop();
  await feed.stop();
  agents.stop();
});

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

test('sends a follow-up question of the daily brief to a collapsed copilot, once', async () => {
  const brief = page.getByRole('region', { name: 'Daily briefing' });
  const composer = page.getByRole('textbox', { name: /^Ask about BTC-USD/ });
  await press('Collapse panel');
  await brief.getByRole('button').click();
  await press('Generate');
  const followUp = brief.getByRole('button', { name: /\?$/ }).first();
  await followUp.click();
  await expect.poll(() => composer.inputValue()).toBe(await followUp.innerText());

  await press('Collapse panel');
  await press('Expand panel');
  await page.getByText('Hi there!').waitFor();
  expect(await composer.inputValue()).toBe('');
  await followUp.click();
  await expect.poll(() => composer.inputValue()).not.toBe('');
});

test('imports typed rows into the simulation after a confirmation', async () => {
  await page.getByRole('tab', { name: 'Portfolio' }).click();
  await press('Import Portfolio');
  const composer = page.getByRole('dialog', { name: 'AI Copilot' }).getByRole('textbox');
  await composer.fill('AAPL 10 @ 180\ncash 25000');
  await composer.press('Enter');
  await page.getByText('Import preview', { exact: true }).waitFor();
  expect((await server.call('/api/positions')).body).toMatchObject({ positions: [] });

  await press('Confirm import');
  await page.getByText('Saved 1 position into the Simulation workspace.').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: 'Positions (1)' }).waitFor();
  expect((await server.call('/api/positions')).body).toMatchObject({
    cashBalance: 25_000,
    positions: [{ symbol: 'AAPL', position: 10 }],
  });
});
