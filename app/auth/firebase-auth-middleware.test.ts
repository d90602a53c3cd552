import { createPublicKey } from 'node:crypto';
import { SignJWT, UnsecuredJWT } from 'jose';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startCloudStandIn, type CloudStandIn } from '../../stand-ins/cloud';
import { createHttpApplication } from '../platform/http-application';
import { listenOnLoopback } from '../platform/listening';
import { readTokenIssuer } from './config';
import { createBetaAllowlist, createFirebaseAuthMiddleware } from './index';

const warnings: string[] = [];
const logger = {
  info: () => undefined,
  warn: (...texts: unknown[]) => void warnings.push(texts.join(' ')),
  error: () => undefined,
};
const seconds = Math.floor(Date.now() / 1000);
const refused = 'Invalid or expired authentication token.';

let cloud: CloudStandIn;
let foreignCloud: CloudStandIn;
const cleanups: (() => unknown)[] = [];

beforeAll(async () => {
  cloud = await startCloudStandIn();
  foreignCloud = await startCloudStandIn();
});
beforeEach(() => {
  vi.stubEnv('FIREBASE_TOKEN_KEYS_URL', cloud.tokenKeysUrl);
});
afterEach(() => {
  vi.unstubAllEnvs();
  warnings.length = 0;
  for (const cleanup of cleanups.splice(0)) cleanup();
});
afterAll(async () => {
  await cloud.stop();
  await foreignCloud.stop();
});

type Options = Partial<Parameters<typeof createFirebaseAuthMiddleware>[0]>;

/** Starts a server with one protected route, which returns the identity of the caller. */
async function serve(options: Options = {}) {
  const { application, httpServer } = createHttpApplication();
  application.use(createFirebaseAuthMiddleware({ projectId: cloud.projectId, logger, ...options }));
  application.get('/who', (request, response) => {
    response.json(request.auth);
  });
  cleanups.push(() => httpServer.close());
  const port = await listenOnLoopback(httpServer, 0);
  return async (authorization?: string) => {
    const response = await fetch(`http://127.0.0.1:${port}/who`, {
      headers: authorization === undefined ? {} : { authorization, connection: 'close' },
    });
    return { status: response.status, body: await response.json() };
  };
}

test('a valid token passes, and its claims become the identity', async () => {
  const ask = await serve();
  expect(await ask(`bearer  ${await cloud.issueIdToken()}`)).toMatchObject({
    status: 200,
    body: {
      email: 'dana@nimbrel.example',
      emailVerified: true,
      name: 'Dana Demo',
      picture: null,
      provider: 'google.com',
      claims: { aud: cloud.projectId },
    },
  });
  const sparse = await cloud.issueIdToken({ email: 5, email_verified: 'true', firebase: null });
  expect(await ask(`Bearer ${sparse}`)).toMatchObject({
    status: 200,
    body: { email: null, emailVerified: false, provider: null },
  });
});

test.each([undefined, 'Bearer', 'Bearer ', 'Basic abc', 'Bearerabc'])(
  'the authorization header %j is rejected with 401',
  async (authorization) => {
    expect(await (await serve())(authorization)).toEqual({
      status: 401,
      body: { success: false, error: 'Authentication required.' },
    });
  },
);

const refusedTokens: [string, () => string | Promise<string>, reason: RegExp][] = [
  [
    'from another issuer',
    () => cloud.issueIdToken({ iss: 'https://securetoken.google.com/other' }),
    /"iss"/,
  ],
  ['for another project', () => cloud.issueIdToken({ aud: 'other' }), /"aud"/],
  ['that has expired', () => cloud.issueIdToken({ exp: seconds - 1 }), /"exp"/],
  ['that never expires', () => cloud.issueIdToken({ exp: undefined }), /"exp"/],
  ['that is not valid yet', () => cloud.issueIdToken({ nbf: seconds + 60 }), /"nbf"/],
  ['without a subject', () => cloud.issueIdToken({ sub: '' }), /missing a user subject/],
  ['signed with an unknown key', () => foreignCloud.issueIdToken(), /no applicable key/],
  ['without a signature', () => new UnsecuredJWT(claims()).encode(), /"alg"/],
  ['signed with the public key as an HMAC secret', () => signWithPublicKey(), /"alg"/],
  ['that is malformed', () => 'abc', /Invalid Compact JWS/],
];

function claims() {
  const issuer = `https://securetoken.google.com/${cloud.projectId}`;
  return { iss: issuer, aud: cloud.projectId, sub: 'u1', exp: seconds + 3600 };
}

function signWithPublicKey(): Promise<string> {
  const publicKey = createPublicKey(cloud.serviceAccount.private_key);
  const password = Buffer.from(publicKey.export({ type: 'spki', format: 'pem' }));
  const header = { alg: 'HS256', kid: cloud.serviceAccount.private_key_id };
  return new SignJWT(claims()).setProtectedHeader(header).sign(password);
}

test.each(refusedTokens)('a token %s is rejected', async (name, makeToken, reason) => {
  const ask = await serve();
  const hint = name === 'that has expired' ? " Check this computer's date and time." : '';
  expect(await ask(`Bearer ${await makeToken()}`)).toEqual({
    status: 401,
    body: { success: false, error: refused + hint },
  });
  expect(warnings).toEqual([expect.stringMatching(reason)]);
});

test('accepts a token signed with a newly published key', async () => {
  const ask = await serve();
  expect(await ask(`Bearer ${await cloud.issueIdToken()}`)).toMatchObject({ status: 200 });
  const { port } = new URL(cloud.url);
  await cloud.stop();
  expect(await ask(`Bearer ${await foreignCloud.issueIdToken()}`)).toMatchObject({ status: 401 });
  cloud = await startCloudStandIn({ port: Number(port) });
  expect(await ask(`Bearer ${await cloud.issueIdToken()}`)).toMatchObject({ status: 200 });
});

test('returns 503 when no project is configured, with or without a token', async () => {
  const ask = await serve({ projectId: ' ' });
  const unconfigured = {
    status: 503,
    body: {
      success: false,
      error: 'Firebase authentication is not configured on this app server.',
    },
  };
  expect(await ask()).toEqual(unconfigured);
  expect(await ask(`Bearer ${await cloud.issueIdToken()}`)).toEqual(unconfigured);
});

test('while the allow-list is enforced, only listed and verified addresses pass', async () => {
  const betaAccess = createBetaAllowlist({ envEmails: 'Dana@nimbrel.example', logger });
  const ask = await serve({ betaAccess });
  const token = async (changes = {}) => `Bearer ${await cloud.issueIdToken(changes)}`;
  const denied = {
    status: 403,
    body: {
      success: false,
      code: 'BETA_ACCESS_DENIED',
      error: 'This Google account is not approved for the Nimbrel external beta.',
    },
  };
  expect(await ask(await token())).toMatchObject({ status: 200 });
  expect(await ask(await token({ email_verified: false }))).toEqual(denied);
  expect(await ask(await token({ email: 'eve@nimbrel.example' }))).toEqual(denied);
  expect(await ask(await token({ email: undefined, sub: 'u7' }))).toEqual(denied);
  expect(warnings.slice(1)).toEqual([
    'Beta access denied for eve@nimbrel.example.',
    'Beta access denied for u7.',
  ]);

  const open = await serve({ betaAccess: createBetaAllowlist({ logger }) });
  expect(await open(await token({ email_verified: false }))).toMatchObject({ status: 200 });
});

test('FIREBASE_AUTH_BYPASS disables the check, except in a packaged app', async () => {
  vi.stubEnv('FIREBASE_AUTH_BYPASS', ' TRUE ');
  const ask = await serve({ projectId: '' });
  expect(await ask()).toMatchObject({ status: 200, body: { uid: 'local-auth-bypass' } });

  vi.stubEnv('NIMBREL_IS_PACKAGED', '1');
  expect(() => createFirebaseAuthMiddleware({ projectId: 'p' })).toThrow(
    'FIREBASE_AUTH_BYPASS is not allowed in packaged builds. Remove the environment variable and restart.',
  );
});

test('a packaged app ignores a configured key URL', () => {
  const issuer = 'https://securetoken.google.com/p';
  expect(readTokenIssuer('p')).toEqual({ issuer, keysUrl: cloud.tokenKeysUrl });
  vi.stubEnv('NIMBREL_IS_PACKAGED', '1');
  const { keysUrl } = readTokenIssuer('p');
  expect(new URL(keysUrl).host).toBe('www.googleapis.com');
});
