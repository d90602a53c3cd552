/** The built page in a browser, against the assembled server and the local cloud. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { SignedInUserReply } from '../app/shared/signed-in-user';
import { demoAccount } from '../stand-ins/cloud';
import { openBrowser } from './helpers/browser';
import { startServer, type ServerOptions, type TestServer } from './helpers/server';

let browser: Browser;
let server: TestServer;
beforeAll(async () => {
  browser = await openBrowser();
});
afterEach(() => server.stop());
afterAll(() => browser.close());

async function openPage(options?: ServerOptions): Promise<Page> {
  server = await startServer(options);
  const page = await browser.newPage();
  onTestFinished(() => page.close());
  await page.goto(server.url);
  return page;
}

const signInButton = (page: Page) => page.getByRole('button', { name: 'Continue with Google' });
const navigation = (page: Page) => page.getByRole('navigation');

async function signIn(page: Page): Promise<void> {
  await signInButton(page).click();
  await navigation(page).waitFor();
}

test('signs in to the watchlist on the first start, and out again', async () => {
  const page = await openPage();
  await page.getByRole('dialog', { name: 'Sign in to Nimbrel' }).waitFor();
  await page.evaluate(`localStorage.setItem('trading_watchlist', '["aapl", "AAPL", "brk.b"]')`);
  await page.route('**/accounts:signInWithIdp*', (route) => route.abort(), { times: 1 });
  await signInButton(page).click();
  await page.getByText('Check your internet connection').waitFor();
  await signIn(page);
  expect(new URL(page.url()).pathname).toBe('/watchlist');

  const me = (await server.call('/api/auth/me')).body as SignedInUserReply;
  const user = `users/${me.user.uid}`;
  await vi.waitFor(() => {
    expect(server.cloud.readDocument(user)).toMatchObject({
      email: demoAccount.email,
      authProviderIds: ['google.com'],
    });
    expect(server.cloud.readDocument(`${user}/diagnostics/profile`)).toMatchObject({
      userId: me.user.uid,
      watchlist: { symbols: ['AAPL', 'BRK.B'], count: 2 },
    });
  });

  // The session survives a reload, and the address of a screen opens that screen.
  await page.goto(`${server.url}/research`);
  await navigation(page).waitFor();
  expect(new URL(page.url()).pathname).toBe('/ai-research');

  // So does the language, which applies to every screen behind the sign-in.
  await page.getByLabel('Language').selectOption('HE');
  await page.reload();
  await navigation(page).getByText('רשימת מעקב').waitFor();
  expect(await page.locator('html').getAttribute('lang')).toBe('he');
  await page.getByRole('button', { name: 'תפריט החשבון' }).click();
  await page.getByRole('menuitem', { name: 'התנתקות' }).click();
  await signInButton(page).waitFor();
  await page.reload();
  await signInButton(page).waitFor();
});

test('the desktop app signs in through the user’s own browser, also after a closed attempt', async () => {
  const page = await openPage();
  // Simulates the desktop process and a user who closes the first browser window.
  await page.addInitScript((address) => {
    let tries = 0;
    Object.assign(globalThis, {
      nimbrelAuth: {
        async startGoogleSignIn({ clientId }: { clientId: string }) {
          if (!clientId || tries++ === 0) throw new Error('The sign-in was closed.');
          return (await fetch(address, { method: 'POST' })).json();
        },
      },
    });
  }, server.cloud.googleCredentialUrl);
  await page.reload();
  await signInButton(page).click();
  await page.getByRole('alert').getByText('The sign-in was closed.').waitFor();
  await signIn(page);
});

test('explains that an account isn’t invited to the beta, and offers another one', async () => {
  const env = { BETA_ALLOWLIST_ENFORCED: '1', BETA_ALLOWED_EMAILS: 'somebody@else.example' };
  const page = await openPage({ env });
  await signInButton(page).click();
  await page.getByText(`${demoAccount.email} does not currently have access`).waitFor();
  expect(await navigation(page).count()).toBe(0);
  await page.getByRole('button', { name: 'Try a different Google account' }).click();
  await signInButton(page).waitFor();
});

test('renews an expired token after a reload', async () => {
  const idTokenSeconds = 5;
  const page = await openPage({ cloud: { idTokenSeconds } });
  const askedWho = () => page.waitForRequest('**/api/auth/me');
  const [firstCall] = await Promise.all([askedWho(), signIn(page)]);
  const { authorization = '' } = await firstCall.allHeaders();
  await wait(idTokenSeconds * 1000);
  const refusal = await server.call('/api/auth/me', { headers: { authorization } });
  expect(refusal.status).toBe(401);

  const [secondCall] = await Promise.all([askedWho(), page.reload()]);
  expect((await secondCall.response())?.status()).toBe(200);
});

test('shows and reports a crashed screen, without private data', async () => {
  const reports: { authorization?: string; body: { fatal?: boolean } }[] = [];
  const makers = createServer((request, reply) => {
    reply.setHeader('Access-Control-Allow-Origin', '*');
    reply.setHeader('Access-Control-Allow-Headers', 'authorization,content-type');
    if (request.method === 'OPTIONS') return reply.end();
    void request.toArray().then((chunks: Buffer[]) => {
      const body = JSON.parse(Buffer.concat(chunks).toString()) as { fatal?: boolean };
      reports.push({ authorization: request.headers.authorization, body });
      reply.end();
    });
  });
  await new Promise<void>((resolve) => makers.listen(0, '127.0.0.1', resolve));
  try {
    const { port } = makers.address() as AddressInfo;
    const endpoint = `http://127.0.0.1:${port}/errors`;
    const env = { TELEMETRY_ENABLED: 'true', TELEMETRY_ERROR_ENDPOINT: endpoint };
    const page = await openPage({ env });
    await signIn(page);

    await page.evaluate(() => {
      void Promise.reject(new Error('Lost a promise'));
      // The clock in the header uses it for its digits.
      String.prototype.padStart = () => {
        throw new Error('No clock for AAPL, says jo@example.com');
      };
    });
    await page.getByText('Restart the app to restore the workspace.').waitFor();
    // Other background code that formats times may fail and be reported too.
    await vi.waitFor(() =>
      expect(reports.map(({ body }) => body)).toEqual(
        expect.arrayContaining([
          expect.objectContaining({
            message: 'Lost a promise',
            context: { feature: 'renderer', action: 'unhandled_rejection', status: 'caught' },
          }),
          expect.objectContaining({
            message: 'No clock for <symbol>, says <email>',
            severity: 'fatal',
            fatal: true,
            userHash: expect.stringMatching(/^[\da-f]{32}$/) as string,
          }),
        ]),
      ),
    );
    const asUser = { headers: { authorization: reports[0]?.authorization ?? '' } };
    expect((await server.call('/api/auth/me', asUser)).status).toBe(200);
  } finally {
    makers.closeAllConnections();
    makers.close();
  }
});
