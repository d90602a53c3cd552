/** The help center and support tickets in the built page. */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { describeArticle } from '../scripts/help-center';
import { openBrowser } from './helpers/browser';
import { startServer, type TestServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';

let browser: Browser;
let server: TestServer;
let page: Page;

beforeAll(async () => {
  [browser, server] = await Promise.all([openBrowser(), startServer()]);
});
beforeEach(async () => {
  page = await openSignedInPage(browser, `${server.url}/trading-monitor?day=1`);
});
afterEach(() => page.close());
afterAll(() => Promise.all([browser.close(), server.stop()]));

const source = (title: string, body: string) =>
  `---\ntitle: ${title}\nkeywords: [a]\nlast_reviewed: 2026-06-22\n---\n\n# ${title}\n\n${body}`;
const filler = 'Text.\n\n'.repeat(60);
const articles: Record<string, string> = {
  'a/first.md': source(
    'First',
    '[Go on](second.md#כסף-אמיתי) [Trap](javascript:alert(1))\n\n<h2>Raw</h2>',
  ),
  'a/second.md': source('Second', `${filler}## כסף אמיתי\n\n${filler}`),
};

/**
 * Serves two articles in both languages. Those in `missing` are requested from the server, which
 * lacks them.
 */
async function serveArticles(missing = new Set<string>()) {
  const metas = Object.entries(articles).map(([file, text]) => describeArticle(file, text));
  const section = {
    id: 'a',
    label: 'Topic',
    icon: '?',
    description: '',
    articles: metas,
    count: 2,
  };
  const content = { articleCount: 2, sections: [section] };
  const languages = [
    { code: 'en', label: 'English', nativeLabel: 'English', dir: 'ltr' },
    { code: 'he', label: 'Hebrew', nativeLabel: 'עברית', dir: 'rtl' },
  ];
  await page.route('**/help-center/**', (route) => {
    const file = /\/(?:en|he)\/(.*)/.exec(route.request().url())?.[1];
    if (!file) {
      return route.fulfill({
        json: { defaultLanguage: 'en', languages, content: { en: content, he: content } },
      });
    }
    return missing.has(file) ? route.continue() : route.fulfill({ body: articles[file] });
  });
}

test('links scroll to their heading, and the help center reopens at the last article', async () => {
  const missing = new Set(['a/second.md']);
  await serveArticles(missing);
  const button = page.getByRole('button', { name: 'Help & documentation' });
  const dialog = page.getByRole('dialog');
  await button.click();
  await dialog.getByRole('button', { name: /2 articles/ }).click();
  await dialog.getByText('Last reviewed June 22, 2026').waitFor();
  expect(await dialog.locator('article :is(a, h2)').count()).toBe(0);

  await dialog.getByRole('button', { name: 'Go on' }).click();
  await dialog.getByText('Request failed (404) for /help-center/en/a/second.md').waitFor();
  missing.clear();
  await dialog.getByRole('button', { name: 'Try again' }).click();
  const heading = dialog.getByRole('heading', { name: 'כסף אמיתי' });
  await expect.poll(async () => (await heading.boundingBox())?.y).toBeLessThan(200);

  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await button.and(page.locator(':focus')).count()).toBe(1);
  await page.keyboard.press('?');
  await heading.waitFor();
  await page.keyboard.press('?');
  await dialog.getByText('No results for “?”').waitFor();
  await dialog.getByRole('button', { name: 'Clear search' }).click();
  await dialog.getByLabel('Language').selectOption('he');
  await dialog.getByText('נבדק לאחרונה 22 ביוני 2026').waitFor();
  expect(await dialog.getAttribute('dir')).toBe('rtl');
});

test('sends a ticket once and without secrets, and keeps the text of a failed one', async () => {
  await page.clock.install();
  await page.getByRole('button', { name: /account menu/i }).click();
  await page.getByRole('menuitem', { name: 'Report an issue' }).click();
  await page.getByLabel('Severity').selectOption('critical');
  await page.getByLabel('Title').fill(' No orders ');
  await page.getByLabel('Description').fill('Bearer abc.def fails, password=hunter2');

  const sent: string[] = [];
  await page.route('**/documents:commit*', async (route) => {
    const ticket = /supportTickets\/\w+/.exec(route.request().postData() ?? '')?.[0];
    // The first ticket never gets a reply.
    if (!ticket || sent.push(ticket) > 1) await route.continue();
  });
  const create = page.getByRole('button', { name: 'Create ticket' });
  await create.click();
  await expect.poll(() => sent.length).toBe(1);
  await page.clock.fastForward(20_000);
  await page.getByText('may have arrived').waitFor();

  await create.dblclick();
  const receipt = await page.getByText('Ticket ID:').innerText();
  const [, stored = '', ...others] = sent;
  expect(others).toEqual([]);
  expect(receipt).toContain(stored.split('/')[1]?.slice(0, 8).toUpperCase());
  const text = expect.any(String) as string;
  const time = expect.any(Date) as Date;
  expect(server.cloud.readDocument(stored)).toEqual({
    source: 'app',
    status: 'open',
    priority: 'urgent',
    category: 'bug',
    severity: 'critical',
    userId: text,
    userEmail: text,
    title: 'No orders',
    description: 'Bearer [redacted] fails, password: [redacted]',
    diagnosticConsent: true,
    app: {
      appVersion: text,
      buildChannel: text,
      environment: text,
      platform: text,
      route: '/trading-monitor?day=1',
    },
    telegram: null,
    createdAt: time,
    updatedAt: time,
    closedAt: null,
  });
});
