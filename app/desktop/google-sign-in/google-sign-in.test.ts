/*
 * Tests the Google sign-in against a local replacement for Google, with a function in place of the
 * user's browser. The local cloud and a temporary folder serve the whole file, while the callback
 * port is picked and the console silenced before each test. `createSignIn` builds the sign-in from
 * these values. `browseAs` plays the browser: it makes a choice at the authorization address and
 * carries the redirect to the callback server, which settles the promise that the test awaits.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { Agent, createServer, request } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../../tests/helpers/wait-timeout';
import { demoAccount, startCloudStandIn, type CloudStandIn } from '../../../stand-ins/cloud';
import { findFreePort } from '../../../tests/helpers/free-port';
import type { GoogleSignInSettings } from './config';
import { createGoogleSignIn, readGoogleSignInSettings } from './index';

let cloud: CloudStandIn;
let callbackPort: number;
let folder: string;

beforeAll(async () => {
  cloud = await startCloudStandIn();
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-sign-in-'));
});
afterAll(async () => {
  await cloud.stop();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  // `createSignIn` and `getCallback` read this when they are called, so they must run inside a
  // test, after the port is picked.
  callbackPort = await findFreePort();
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  // `readGoogleSignInSettings` reads the real `process.env`, so a stub left behind would change
  // the settings of later tests.
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

type Browser = (address: string) => Promise<unknown>;

function createSignIn(openExternal: Browser, changes: Partial<GoogleSignInSettings> = {}) {
  const signIn = createGoogleSignIn({
    settings: {
      authorizationUrl: cloud.googleAuthorizationUrl,
      tokenUrl: cloud.googleTokenUrl,
      clientSecret: cloud.googleClientSecret,
      callbackPort,
      timeoutMs: WAIT_TIMEOUT_MS,
      addressFile: null,
      isLocal: false,
      ...changes,
    },
    openExternal,
  });
  // The default replaces only undefined, so `signIn('')` really passes an empty ID and reaches the
  // check for a missing one.
  return (clientId: unknown = cloud.googleClientId) => signIn({ clientId });
}

const getCallback = () => `http://127.0.0.1:${callbackPort}/auth/google/callback`;

/** A browser whose user makes this choice. Records the final pages of the sign-in. */
function browseAs(choice: string, change = (address: URL): unknown => address) {
  const pages: string[] = [];
  const browse: Browser = async (address) => {
    const google = new URL(address);
    google.searchParams.set('choice', choice);
    // With manual redirects, `fetch` returns the redirect itself, so the callback address can be
    // altered before it is visited.
    const reply = await fetch(google, { redirect: 'manual' });
    const callback = new URL(reply.headers.get('location')!);
    // The URL is edited in place and the return value ignored, so a case can simply pass a call of
    // `searchParams.set` or `delete`.
    change(callback);
    const page = await fetch(callback);
    pages.push(await page.text());
  };
  return { browse, pages };
}

test('signs in through the browser, and frees the port immediately', async () => {
  const addressFile = path.join(folder, 'address');
  const { browse, pages } = browseAs(demoAccount.email);
  const signIn = createSignIn(
    async (address) => {
      // The address is written to the file before the browser opens. An expectation that fails in
      // this function rejects the sign-in, and so fails the test.
      expect(readFileSync(addressFile, 'utf8')).toBe(address);
      // A request for another path gets 404 and must leave the sign-in waiting for the real
      // callback.
      expect((await fetch(new URL('/favicon.ico', getCallback()))).status).toBe(404);
      await browse(address);
    },
    { addressFile },
  );
  const credential = await signIn();
  // The ID token is a JWT, whose second part holds the claims as base64url-encoded JSON.
  const [, claims = ''] = credential.idToken.split('.');
  expect(JSON.parse(Buffer.from(claims, 'base64url').toString())).toMatchObject({
    email: demoAccount.email,
  });
  expect(credential.accessToken).toMatch(/\./);
  // The sign-in can settle before the browser has read its page, so the page is awaited
  // separately.
  await vi.waitFor(() => expect(pages.join()).toContain('<h1>Signed in to Nimbrel</h1>'));

  const address = new URL(readFileSync(addressFile, 'utf8'));
  // Compares the order too, so adding, dropping or moving a parameter fails here.
  expect([...address.searchParams.keys()]).toEqual([
    'client_id',
    'redirect_uri',
    'response_type',
    'scope',
    'code_challenge',
    'code_challenge_method',
    'state',
    'prompt',
    'access_type',
  ]);
});

test('a browser that keeps its connection open doesn’t block the port', async () => {
  const agent = new Agent({ keepAlive: true });
  const visit = (address: string) =>
    new Promise((resolve, reject) => {
      // The agent takes a socket back for reuse only when the answer has been read to its end,
      // hence `resume`.
      request(address, { agent }, (reply) => reply.resume().on('end', resolve))
        .on('error', reject)
        .end();
    });
  // The favicon request's connection is still open when the sign-in ends.
  const signIn = createSignIn(async (address) => {
    await visit(new URL('/favicon.ico', getCallback()).href);
    await browseAs('refuse').browse(address);
  });
  await expect(signIn()).rejects.toThrow('access_denied');
  const next = createServer();
  await new Promise<void>((resolve, reject) => {
    // Listening succeeds only if the ended sign-in has released the port; otherwise the `error`
    // event rejects.
    next.once('error', reject).listen(callbackPort, '127.0.0.1', resolve);
  });
  next.close();
  agent.destroy();
});

// Each row holds the case's name, the browser's choice, a change to the callback address, the
// page's heading and a part of the error message. An unchanged refusal is reported by its code,
// `access_denied`; with an `error_description`, that text appears instead.
test.each<[string, string, (address: URL) => void, string, string]>([
  ['refuses', 'refuse', () => undefined, 'Sign-in cancelled', 'access_denied'],
  [
    'is refused with a reason',
    'refuse',
    ({ searchParams }) => searchParams.set('error_description', 'No luck today'),
    'Sign-in cancelled',
    'No luck today',
  ],
  [
    'comes back with a foreign state',
    demoAccount.email,
    ({ searchParams }) => searchParams.set('state', 'foreign'),
    'Sign-in blocked',
    'Google sign-in state did not match.',
  ],
  [
    'comes back without a state',
    demoAccount.email,
    ({ searchParams }) => searchParams.delete('state'),
    'Sign-in blocked',
    'Google sign-in state did not match.',
  ],
  [
    'comes back without a code',
    demoAccount.email,
    ({ searchParams }) => searchParams.delete('code'),
    'Sign-in failed',
    'Google did not return an authorization code.',
  ],
  [
    'comes back with a code of somebody else',
    demoAccount.email,
    ({ searchParams }) => searchParams.set('code', 'foreign'),
    'Sign-in failed',
    'Malformed auth code.',
  ],
])('a user who %s is not signed in', async (_case, choice, change, title, reason) => {
  const { browse, pages } = browseAs(choice, change);
  await expect(createSignIn(browse)()).rejects.toThrow(reason);
  await vi.waitFor(() => expect(pages.join()).toContain(`<h1>${title}</h1>`));
});

test('allows one sign-in at a time, and times out if the browser never returns', async () => {
  // This browser does nothing, so only the 100 ms limit can end the first attempt. The second call
  // fails at once, because the first sets its flag before it awaits anything.
  const signIn = createSignIn(async () => undefined, { timeoutMs: 100 });
  const first = signIn();
  await expect(signIn()).rejects.toThrow('A Google sign-in is already in progress.');
  await expect(first).rejects.toThrow('Google sign-in timed out.');
  // The server is closed by now, so nothing answers. The last call then fails by its own timeout,
  // not as already in progress, which shows that a timeout releases the flag as well.
  await expect(fetch(getCallback())).rejects.toThrow();
  await expect(signIn()).rejects.toThrow('Google sign-in timed out.');
});

test('names the cause of a failure, and the next attempt starts afresh', async () => {
  const { browse } = browseAs(demoAccount.email);
  const other = createServer();
  // Occupies the port first. The same `signIn` succeeds once this server is closed, so a failed
  // start must leave no state behind.
  await new Promise<void>((resolve) => other.listen(callbackPort, '127.0.0.1', resolve));
  const signIn = createSignIn(browse);
  await expect(signIn()).rejects.toThrow(
    `Google OAuth callback port ${callbackPort} is already in use.`,
  );
  await new Promise((resolve) => other.close(resolve));
  expect(await signIn()).toHaveProperty('idToken');

  const noBrowser = () => Promise.reject(new Error('No browser'));
  await expect(createSignIn(noBrowser)()).rejects.toThrow('No browser');
  await expect(signIn('')).rejects.toThrow('Google OAuth client ID is missing.');
  // Not empty, but without the required ending, so it gets past the first check and fails the
  // second.
  await expect(signIn('id@example')).rejects.toThrow('client ID does not look valid.');
  await expect(createSignIn(browse, { clientSecret: '' })()).rejects.toThrow('secret is missing.');
});

test('the local cloud signs in by itself, but never in a packaged app', async () => {
  // No browser takes part here to add the choice, so it is put into the address beforehand.
  const choice = new URL(cloud.googleAuthorizationUrl);
  choice.searchParams.set('choice', demoAccount.email);
  vi.stubEnv(
    'NIMBREL_LOCAL_CLOUD',
    JSON.stringify({ ...cloud, googleAuthorizationUrl: choice.href }),
  );
  vi.stubEnv('NIMBREL_IS_PACKAGED', '0');
  const openExternal = vi.fn<Browser>();
  const signIn = createGoogleSignIn({ settings: readGoogleSignInSettings(), openExternal });
  expect(await signIn({ clientId: cloud.googleClientId })).toHaveProperty('idToken');
  expect(openExternal).not.toHaveBeenCalled();

  // `NIMBREL_LOCAL_CLOUD` is still set, yet its addresses and secret must now give way to the
  // ordinary ones.
  vi.stubEnv('NIMBREL_IS_PACKAGED', '1');
  vi.stubEnv('GOOGLE_OAUTH_CLIENT_SECRET', 'a secret');
  expect(readGoogleSignInSettings()).toMatchObject({
    authorizationUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenUrl: 'https://oauth2.googleapis.com/token',
    clientSecret: 'a secret',
    callbackPort: 53682,
  });
});

// '0' is refused although a system would take it as any free port; the settings express that as
// null. `Number` turns '80.5' into 80.5 and 'http' into NaN, and neither is a port.
test.each(['0', '65536', '80.5', 'http'])('"%s" is not a valid port', async (port) => {
  vi.stubEnv('NIMBREL_GOOGLE_OAUTH_CALLBACK_PORT', port);
  const { callbackPort: configured } = readGoogleSignInSettings();
  const signIn = createSignIn(vi.fn<Browser>(), { callbackPort: configured });
  const refusal = 'Google OAuth callback port is invalid.';
  await expect(signIn()).rejects.toThrow(refusal);
  // The port is checked before the flag is set, so a refused call doesn't make the next one fail
  // as already in progress.
  await expect(signIn()).rejects.toThrow(refusal);
});
