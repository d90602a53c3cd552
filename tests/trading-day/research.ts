/** The morning: from the first run to a company on the watchlist. */
import type { Page } from 'playwright-core';
import { button, openScreen, openTab, region, see, watchlistRow } from './controls';

export async function finishFirstRun(page: Page): Promise<void> {
  await button(page, 'Get Started').click();
  for (const name of ['What would you like to do first?', 'AI Agent']) {
    await page.getByRole('heading', { name }).waitFor();
    await button(page, 'Continue').click();
  }
  for (const name of [/^Start Fresh/, 'Continue', 'Open My Workspace', 'Continue with Google']) {
    await button(page, name).click();
  }
  await see(page.getByRole('banner'), 'Simulation');
  await watchlistRow(page, 'SPY').waitFor();
}

export async function readDailyBrief(page: Page): Promise<void> {
  const brief = region(page, 'Daily briefing');
  await button(brief, /^Daily briefing/).click();
  await button(brief, 'Generate').click();
  await see(brief, /trades at \d/);
  await see(brief, '$100,000');
  await button(brief, /^Daily briefing/).click();
}

export async function readTodaysMarket(page: Page): Promise<void> {
  await openScreen(page, 'Market Intelligence');
  await see(region(page, 'Sector Heatmap'), 'XLK');
  await see(region(page, 'Market Story'), /\d+ stocks are up and \d+ are down/);
}

export async function scanAndWatch(page: Page, symbol: string): Promise<void> {
  await button(page, 'Continue to Scanner').click();
  await page.getByRole('textbox', { name: 'Symbols' }).fill(symbol);
  await button(page, 'Re-scan').click();
  await see(page, '1/1 results');
  await button(page.getByRole('row', { name: symbol }), 'Watchlist').click();
  await see(page, `${symbol} added to watchlist`);
}

export async function researchCompany(page: Page, symbol: string): Promise<void> {
  await openScreen(page, 'AI Research');
  await page.getByRole('textbox', { name: 'Ticker' }).fill(symbol);
  await button(page, 'Research').click();
  await see(page, `(${symbol}) does business in`);
  await openTab(page, 'Filings');
  await see(page, '10-K');
  await see(region(page, 'Quote'), /\$\d/);
  await openTab(page, 'AI Brief');
  // The automatic briefing may have started before the prices arrived.
  await button(page, 'Regenerate').click();
  await see(page, `${symbol} trades at`);
}
