/** From a new installation to the first order, using only the keyboard. */
import { readFileSync } from 'node:fs';
import type { Browser, Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startAlpacaStandIn } from '../stand-ins/alpaca';
import { startIbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startKeychain } from './helpers/keychain';
import { startServer } from './helpers/server';
import { stopLater } from './helpers/stop-later';
import { testWithKeychain } from './helpers/test-tools';

const MAX_KEY_PRESSES = 150;

let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true });

async function pressUntilFocused(control: Locator, key: string): Promise<void> {
  await expect.poll(() => control.isEnabled()).toBe(true);
  const focused = control.and(control.page().locator(':focus'));
  for (let presses = 0; (await focused.count()) === 0; presses += 1) {
    if (presses === MAX_KEY_PRESSES) throw new Error(`${key} never reaches ${String(control)}.`);
    await control.page().keyboard.press(key);
  }
}

const tabTo = (control: Locator) => pressUntilFocused(control, 'Tab');

async function press(page: Page, name: string | RegExp): Promise<void> {
  await tabTo(button(page, name));
  await page.keyboard.press('Enter');
}

async function type(field: Locator, text: string): Promise<void> {
  await tabTo(field);
  await field.page().keyboard.type(text);
}

/** Completes the wizard up to the broker step, and reloads the page at each step. */
async function beginFirstRun(env: NodeJS.ProcessEnv, brokerCard: RegExp) {
  const feed = stopLater(await startMarketFeedStandIn({ alwaysOpen: true }));
  const tools = stopLater(installAgentToolStandIns());
  const server = stopLater(
    await startServer({
      skipsOnboarding: false,
      env: { ...feed.environment, ...tools.env, BROKER_PROFILE: '', ...env },
    }),
  );
  const page = await browser.newPage({ viewport: { width: 1100, height: 720 } });
  onTestFinished(() => page.close());
  await page.goto(server.url);
  for (const [action, nextHeading] of [
    ['Get Started', 'What would you like to do first?'],
    ['Continue', 'AI Agent'],
    ['Continue', 'Trading Mode'],
  ] as const) {
    await press(page, action);
    await page.getByRole('heading', { name: nextHeading }).waitFor();
    await page.reload();
    await page.getByRole('heading', { name: nextHeading }).waitFor();
  }
  await press(page, brokerCard);
  await press(page, 'Continue');
  return { server, page };
}

async function enterAndOrder(page: Page, account: string): Promise<void> {
  await press(page, 'Open My Workspace');
  await press(page, 'Continue with Google');
  await page.getByRole('banner').getByText(account).filter({ visible: true }).first().waitFor();
  // The chosen mission has opened the copilot beside them.
  const orders = page.getByRole('tab', { name: 'Orders', exact: true });
  await tabTo(orders.locator('..').getByRole('tab', { selected: true }));
  await pressUntilFocused(orders, 'ArrowRight');
  const price = page.getByLabel('Limit Price');
  await expect.poll(() => price.inputValue()).toMatch(/\d/);
  await press(page, 'Route Buy Order');
  await page
    .getByRole('status')
    .getByText(/^Order /)
    .first()
    .waitFor();
}

test('with the simulation', async () => {
  const { page } = await beginFirstRun({}, /^Start Fresh/);
  await enterAndOrder(page, 'Simulation');
});

test.each([
  ['DU1234567', 'Paper account', 'Paper'],
  ['U1234567', 'Live account', 'Live'],
])('with the account %s at Interactive Brokers', async (accountId, promise, account) => {
  const gateway = stopLater(await startIbGatewayStandIn({ accountId, alwaysOpen: true }));
  const env = { IB_PORT: String(gateway.port) };
  const { page } = await beginFirstRun(env, /^Interactive Brokers/);
  await page.getByText(promise).waitFor();
  await press(page, 'Continue');
  await enterAndOrder(page, account);
  expect(gateway.orders).toHaveLength(1);
});

test('testing a live account without saving it leaves orders in the simulation', async () => {
  const gateway = stopLater(await startIbGatewayStandIn({ accountId: 'U1234567' }));
  const env = { IB_PORT: String(gateway.port), BROKER_PROFILE: 'simulation' };
  const { page } = await beginFirstRun(env, /^Interactive Brokers/);
  await page.getByText('Live account').waitFor();
  await press(page, 'Back');
  await press(page, /^Alpaca/);
  await press(page, 'Continue');
  await press(page, 'Skip for now');
  await enterAndOrder(page, 'Simulation');
  expect(gateway.orders).toEqual([]);
});

testWithKeychain('with Alpaca, whose secret is stored only in the keychain', async () => {
  const keychain = stopLater(await startKeychain());
  const alpaca = stopLater(await startAlpacaStandIn({ alwaysOpen: true }));
  const env = { ...keychain.env, ALPACA_BASE_URL: alpaca.url };
  const { server, page } = await beginFirstRun(env, /^Alpaca/);
  const secret = page.getByLabel('Secret Key', { exact: true });
  await type(page.getByLabel('API Key'), 'PKLOCALKEY');
  await type(secret, 'local-\n');
  await page.getByRole('alert').waitFor();
  await type(secret, 'secret\n');
  await press(page, 'Continue');
  await server.restart();
  await enterAndOrder(page, 'Alpaca');

  const kept = [
    readFileSync(server.settingsFile, 'utf8'),
    server.getOutput(),
    await page.evaluate('({ ...localStorage, ...sessionStorage })'),
    await server.call('/api/settings'),
  ];
  expect(JSON.stringify(kept)).not.toContain('local-secret');
});
