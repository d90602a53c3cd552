/** The evening: settings, help and support. */
import type { Page } from 'playwright-core';
import { button, openScreen, see } from './controls';

export async function openSlippageSetting(page: Page) {
  await openScreen(page, 'Settings');
  return page.locator('#SIM_SLIPPAGE_BPS');
}

export async function changeSlippage(page: Page, basisPoints: string): Promise<void> {
  await (await openSlippageSetting(page)).fill(basisPoints);
  await button(page, 'Save changes').click();
  await see(page, 'Settings saved.');
}

export async function readHelpArticle(page: Page): Promise<void> {
  await button(page, 'Help & documentation').click();
  const help = page.getByRole('dialog');
  await button(help, /\d+ articles/)
    .first()
    .click();
  await see(help, 'Last reviewed');
  await page.keyboard.press('Escape');
  await help.waitFor({ state: 'detached' });
}

export async function sendSupportTicket(page: Page): Promise<void> {
  await button(page, 'Account menu').click();
  await page.getByRole('menuitem', { name: 'Report an issue' }).click();
  await page.getByLabel('Title').fill('A question about slippage');
  await page.getByRole('dialog').getByLabel('Description').fill('Does it apply to limit orders?');
  await button(page, 'Create ticket').click();
  await see(page, 'Kept on this computer.');
}
