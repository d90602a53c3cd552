/** Runs axe-core on every screen, in both languages. */
import { createRequire } from 'node:module';
import type { AxeResults, RunOptions } from 'axe-core';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';
import { stopLater } from './helpers/stop-later';

/**
 * The script is loaded into the page from a file, so its path is needed rather than its exports.
 * An ES module has no require of its own to resolve it.
 */
const axePath = createRequire(import.meta.url).resolve('axe-core/axe.min.js');
/**
 * Passed to the page as JSON, so it can hold only plain values, no functions or patterns.
 */
const options: RunOptions = {
  resultTypes: ['violations'],
  rules: {
    // The accessible name is "5 minutes" where the button shows "5m".
    'label-content-name-mismatch': { enabled: false },
  },
};

/** Elements that are still fading in have too little contrast. Spinners never end. */
const hasSettled = `document.getAnimations().every(
  ({ effect, playState }) =>
    playState !== 'running' || effect.getComputedTiming().endTime === Infinity,
)`;

/**
 * Shared by the tests, since only pages and servers need to be separate.
 */
let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

/** The violations on the page: rule, element and reason. */
async function findFaults(page: Page): Promise<string[]> {
  await page.waitForFunction(hasSettled);
  // The script survives navigation by links but not a full page load. The check avoids loading it
  // again on each screen and restores it after a reload.
  if (!(await page.evaluate("'axe' in window"))) await page.addScriptTag({ path: axePath });
  const { violations } = await page.evaluate<AxeResults>(
    `axe.run(document, ${JSON.stringify(options)})`,
  );
  // One text for each element, so a failed comparison with the empty list shows directly what to
  // correct.
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
  );
}

// Each language gets its own feed, server and page, so no setting carries over from one run to the
// next.
test.each(['EN', 'HE'])('every screen is accessible: %s', async (language) => {
  const feed = stopLater(await startMarketFeedStandIn({ alwaysOpen: true }));
  const server = stopLater(await startServer({ env: feed.environment }));
  const page = await openSignedInPage(browser, server.url);
  onTestFinished(() => page.close());
  await page.getByRole('banner').getByRole('combobox').selectOption(language);

  // Opened by their links, since loading the whole page for each takes most of the test's time.
  const links = await page.getByRole('navigation').getByRole('link').all();
  const paths = await Promise.all(links.map((link) => link.getAttribute('href')));
  // Guards the loop below: if the navigation had no links, it would check nothing and still pass.
  expect(paths).toContain('/trading-monitor');
  for (const path of paths) {
    await page.locator(`nav a[href="${path}"]`).click();
    // The marked link and the heading show that the new screen has replaced the old one. Without
    // these waits, the previous screen could be examined under the wrong path.
    await page.locator(`nav a[href="${path}"][aria-current=page]`).waitFor();
    await page.getByRole('main').getByRole('heading', { level: 1 }).waitFor();
    // Soft, so that one faulty screen doesn't hide the faults of the following ones. The path
    // names the screen in the report.
    expect.soft(await findFaults(page), path!).toEqual([]);
  }
  await page.goto(server.url);
  // Counts from zero, so this is the second tab. Choosing it by position works in both languages,
  // and waiting for the first value ensures that the panel has content.
  await page.getByRole('tab').nth(1).click();
  await page.getByRole('tabpanel').locator('dd').first().waitFor();
  expect.soft(await findFaults(page), 'portfolio').toEqual([]);
  // Found by its icon, as its label may depend on the language.
  await page.getByRole('banner').locator('button:has(.lucide-circle-question-mark)').click();
  await page.getByRole('dialog').getByRole('heading', { level: 1 }).waitFor();
  expect.soft(await findFaults(page), 'help').toEqual([]);
});

// Uses a bare page instead of the signed-in helper, with onboarding switched on, so that the
// welcome screen appears.
test('the first run is accessible', async () => {
  const server = stopLater(await startServer({ skipsOnboarding: false }));
  const page = await browser.newPage({ viewport: { width: 1440, height: 960 } });
  await page.goto(server.url);
  await page.getByRole('button', { name: 'Get Started' }).waitFor();
  expect.soft(await findFaults(page), 'welcome').toEqual([]);
  await page.getByRole('button', { name: 'Get Started' }).click();
  // In the order of the steps. Each is examined before "Continue" replaces it, and the last is not
  // continued because no further step is examined.
  for (const heading of ['What would you like to do first?', 'AI Agent', 'Trading Mode']) {
    await page.getByRole('heading', { name: heading }).waitFor();
    expect.soft(await findFaults(page), heading).toEqual([]);
    const next = page.getByRole('button', { name: 'Continue', exact: true });
    if (heading !== 'Trading Mode') await next.click();
  }
});
