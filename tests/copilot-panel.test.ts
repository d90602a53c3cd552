/** The copilot on the home screen, with the real server and the stand-ins' agents. */
import { afterAll, expect, test } from 'vitest';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startAppInBrowser } from './helpers/app-in-browser';
import { openSignedInPage } from './helpers/signed-in-page';

/**
 * The agents are installed before the server starts, since it gets their environment only then.
 */
const agents = installAgentToolStandIns();
const { server, browser, stop } = await startAppInBrowser({}, { env: agents.env });
afterAll(async () => {
  await stop();
  agents.stop();
});
/**
 * Both tests use this page one after the other, so the second begins with whatever the first left
 * open.
 */
const page = await openSignedInPage(browser, server.url, { watchlist: ['BTC-USD'] });

/**
 * The exact name matters, because a button with a longer label would otherwise match too.
 */
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

test('sends a follow-up question of the daily brief to a collapsed copilot, once', async () => {
  const brief = page.getByRole('region', { name: 'Daily briefing' });
  const composer = page.getByRole('textbox', { name: /^Ask about BTC-USD/ });
  // The copilot is collapsed before the question is clicked, so its text field has to be brought
  // back by the click itself.
  await press('Collapse panel');
  await brief.getByRole('button').click();
  await press('Generate');
  const followUp = brief.getByRole('button', { name: /\?$/ }).first();
  await followUp.click();
  await expect.poll(() => composer.inputValue()).toBe(await followUp.innerText());

  // Emptying the field and reopening the panel shows that the question was handed over once: a
  // panel that is built anew must not insert it again.
  await composer.fill('');
  await press('Collapse panel');
  await press('Expand panel');
  await page.getByText('Hi there!').waitFor();
  expect(await composer.inputValue()).toBe('');
  // A second click on the same question is a new request, although the text is unchanged.
  await followUp.click();
  await expect.poll(() => composer.inputValue()).not.toBe('');
});

test('imports typed rows into the simulation after a confirmation', async () => {
  await page.getByRole('tab', { name: 'Portfolio' }).click();
  await press('Import Portfolio');
  const composer = page.getByRole('dialog', { name: 'AI Copilot' }).getByRole('textbox');
  // One row gives symbol, quantity and price, the other the cash balance, which is why both are
  // expected on the server below.
  await composer.fill('AAPL 10 @ 180\ncash 25000');
  await composer.press('Enter');
  await page.getByText('Import preview', { exact: true }).waitFor();
  // The preview alone saves nothing; the positions stay empty until the confirmation.
  expect((await server.call('/api/positions')).body).toMatchObject({ positions: [] });

  await press('Confirm import');
  await page.getByText('Saved 1 position into the Simulation workspace.').waitFor();
  // The dialog has to close before the tab behind it can be reached by its role.
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: 'Positions (1)' }).waitFor();
  expect((await server.call('/api/positions')).body).toMatchObject({
    cashBalance: 25_000,
    positions: [{ symbol: 'AAPL', position: 10 }],
  });
});
