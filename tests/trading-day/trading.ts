/** The session: the copilot, an alert, and a strategy from its draft to its fill. */
import type { Page } from 'playwright-core';
import { button, openScreen, region, see, watchlistRow } from './controls';

const copilot = (page: Page) => page.getByRole('tabpanel', { name: 'AI Copilot' });

async function ask(page: Page, message: string): Promise<void> {
  await copilot(page).getByRole('textbox').fill(message);
  await button(copilot(page), 'Send').click();
}

export async function askAboutMomentum(page: Page, symbol: string): Promise<void> {
  await openScreen(page, 'Watch List');
  await watchlistRow(page, symbol).click();
  await button(page, `Analyze ${symbol} momentum`).click();
  await see(copilot(page), 'Resistance');
}

/** Any price is above this level, so the alert fires when the current bar closes. */
export async function armAlert(page: Page, symbol: string): Promise<void> {
  await ask(page, `Alert me when ${symbol} closes above 1`);
  await button(page, 'Arm alert').click();
  await see(copilot(page), `Alert armed for ${symbol}`);
}

export async function seeFiredAlert(page: Page, symbol: string): Promise<void> {
  const bell = button(page.getByRole('banner'), /notification/);
  await bell.click();
  await see(region(page, 'Notifications'), `${symbol} fired`);
  await bell.click();
}

export async function draftTestAndDeployStrategy(page: Page, symbol: string): Promise<void> {
  await ask(page, `Create a strategy for ${symbol}`);
  await button(page, 'Open Strategy Lab').click();
  const lab = page.getByRole('dialog', { name: 'Strategy Lab' });
  await button(lab, new RegExp(`^${symbol} above its average`)).click();
  await button(lab, '5D').click();
  await button(lab, 'Run').click();
  await see(lab, /over [1-9]\d* trades?/);
  await button(lab, 'Activate').click();
  await button(lab, 'Deactivate').waitFor();
  await button(lab, 'Close').click();
  await see(region(page, 'Strategy monitor'), '1 live');
}

export async function tradeSignal(page: Page): Promise<void> {
  await button(page, 'Review order').click();
  await button(page, 'Route Buy Order').click();
  await see(region(page, 'Daily Trades'), /^1 order/);
}

export async function seeTradeInMonitor(page: Page, symbol: string): Promise<void> {
  await openScreen(page, 'Trading Monitor');
  await see(page, 'Executions (1)');
  await page.getByRole('row', { name: symbol }).first().waitFor();
}
