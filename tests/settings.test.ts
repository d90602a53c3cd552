/** The built settings page against the real server, its settings file and the keychain. */
import { readFileSync } from 'node:fs';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { SETTINGS_DEFINITIONS } from '../app/app-settings/schema';
import { SECRET_VALUE_MASK } from '../app/shared/settings';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startAlpacaStandIn } from '../stand-ins/alpaca';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startKeychain } from './helpers/keychain';
import { startServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';
import { stopLater } from './helpers/stop-later';
import { testWithKeychain } from './helpers/test-tools';

const SECRET_KEY = 'ALPACA_API_SECRET_KEY';

let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

async function openSettings(saved: Record<string, string>, env: NodeJS.ProcessEnv = {}) {
  const feed = stopLater(await startMarketFeedStandIn());
  const tools = stopLater(installAgentToolStandIns());
  const alpaca = stopLater(await startAlpacaStandIn());
  const server = stopLater(
    await startServer({
      env: { ...feed.environment, ...tools.env, ALPACA_BASE_URL: alpaca.url, ...env },
    }),
  );
  const values = { BROKER_PROFILE: 'simulation', ...saved };
  await server.call('/api/settings', { method: 'PUT', body: { values } });
  const viewport = { width: 1100, height: 720 };
  const page = await openSignedInPage(browser, `${server.url}/settings`, { viewport });
  onTestFinished(() => page.close());
  const search = page.getByPlaceholder('Search settings');
  return {
    server,
    page,
    search,
    save: () => page.getByRole('button', { name: 'Save changes' }).click(),
    findControl: async (key: string) => {
      await search.fill(key);
      return page.locator(`#${key}`);
    },
  };
}

testWithKeychain('every setting survives saves and a restart', async () => {
  const keychain = stopLater(await startKeychain());
  const hidden = {
    AI_NEWS_GEMINI_MODEL: 'unused',
    TELEMETRY_ENABLED: 'false',
    TELEMETRY_ERROR_ENDPOINT: 'https://example.test',
  };
  const { server, page, save, findControl } = await openSettings(hidden, keychain.env);
  await page.locator('select#AI_DIRECTION_CLAUDE_MODEL').waitFor();

  const entered: Record<string, string> = {};
  for (const { key, type } of SETTINGS_DEFINITIONS.filter(({ key }) => !(key in hidden))) {
    const control = await findControl(key);
    if (await control.evaluate(({ tagName }) => tagName === 'SELECT')) {
      await control.selectOption({ index: 2 });
    } else {
      await control.fill(type === 'number' ? '4321' : `new_${key.toLowerCase()}`);
    }
    entered[key] = await control.inputValue();
  }
  await page.getByText('25 unsaved').waitFor();
  await save();
  await page.getByText('Settings saved.').waitFor();

  await (await findControl('SIM_SLIPPAGE_BPS')).fill((entered['SIM_SLIPPAGE_BPS'] = '7'));
  await save();
  await page.getByText('Settings saved.').waitFor();

  await server.restart();
  await page.reload();
  for (const [key, value] of Object.entries(entered)) {
    expect(await (await findControl(key)).inputValue(), key).toBe(
      key === SECRET_KEY ? SECRET_VALUE_MASK : value,
    );
  }
  await findControl(SECRET_KEY);
  await page.getByText('A secret is saved.').waitFor();
  const file = readFileSync(server.settingsFile, 'utf8');
  for (const value of Object.entries(hidden)) expect(file).toContain(value.join('='));
  expect(file + server.getOutput()).not.toContain(entered[SECRET_KEY]);
});

test('rejects an invalid number, and the header shows a newly saved broker', async () => {
  const { server, page, save, findControl } = await openSettings({ IB_PORT: '4002' });
  const port = await findControl('IB_PORT');
  await port.press('End');
  await port.press('e');
  await save();
  await page.getByRole('alert').getByText('IB API Port must be a valid number.').waitFor();
  expect(readFileSync(server.settingsFile, 'utf8')).toContain('IB_PORT=4002\n');

  await port.fill('');
  await (await findControl('BROKER_PROFILE')).selectOption('alpaca');
  await save();
  // Well before the header's next poll.
  await page.getByRole('banner').getByText('Alpaca').first().waitFor({ state: 'attached' });
  expect(readFileSync(server.settingsFile, 'utf8')).not.toContain('IB_PORT');
});

test('resets the simulation, scrolls to #news, and finds each search example', async () => {
  const { server, page, search } = await openSettings({});
  page.on('dialog', (dialog) => void dialog.accept());
  await page.getByRole('button', { name: 'Reset simulation' }).click();
  await page.getByText(/New epoch: (?!created)/).waitFor();

  await page.goto(`${server.url}/settings#news`);
  await expect.poll(async () => (await page.locator('#news').boundingBox())?.y).toBeLessThan(250);

  await search.waitFor();
  const box = page.getByRole('search').getByRole('textbox');
  for (const language of ['en', 'he']) {
    await page.locator('main header select').selectOption(language);
    const examples = (await box.getAttribute('placeholder'))!.match(/"[^"]+"/g)!;
    for (const example of examples) {
      await box.fill(example.slice(1, -1));
      expect(await page.getByRole('search').textContent(), example).toMatch(/^[1-9]/);
    }
  }
});
