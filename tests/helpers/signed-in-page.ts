import type { Browser, BrowserContext, Page } from 'playwright-core';

interface PageOptions {
  viewport?: { width: number; height: number };
  /** Symbols of the watchlist. Pairs trade at any hour, so they suit tests of live prices. */
  watchlist?: string[];
  /** Run in the page before its own code. */
  scripts?: string[];
}

export async function signIn(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Continue with Google' }).click();
  await page.getByRole('navigation').waitFor();
}

/** Opens an address of the built page and signs in. Accepts a context too, for several windows. */
export async function openSignedInPage(
  browser: Browser | BrowserContext,
  url: string,
  { viewport = { width: 1440, height: 960 }, watchlist, scripts = [] }: PageOptions = {},
): Promise<Page> {
  const page = await browser.newPage();
  await page.setViewportSize(viewport);
  // Without a graphics card, each frame of an animation costs processor time.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  if (watchlist) {
    const stored = JSON.stringify(JSON.stringify(watchlist));
    await page.addInitScript(`localStorage.trading_watchlist ??= ${stored}`);
  }
  for (const script of scripts) await page.addInitScript(script);
  await page.goto(url);
  await signIn(page);
  return page;
}
