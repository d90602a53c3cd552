import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { RequestHandler } from 'express';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createHttpApplication, parseJsonBodies } from '../platform/http-application';
import { listenOnLoopback } from '../platform/listening';
import { NotFoundError } from '../shared/errors';
import { LOCAL_CLOUD_ELEMENT_ID } from '../shared/local-cloud';
import { admitOrigins, answerApiErrors, createOriginCheck, guardApi, openPageBuild } from '.';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-page-'));
const { application, httpServer } = createHttpApplication();
const reportFault = vi.fn();
const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);
let port = 0;

const localCloud = {
  url: 'http://127.0.0.1:9099',
  firebaseOptions: { apiKey: '</script>$&', authDomain: 'a', projectId: 'p', appId: 'i' },
  googleClientId: 'client',
  googleCredentialUrl: 'http://127.0.0.1:9099/google-credential',
};

beforeAll(async () => {
  const checkToken: RequestHandler = (incoming, reply, next) => {
    if (incoming.headers.authorization) next();
    else reply.sendStatus(401);
  };
  const page = openPageBuild(folder, localCloud);
  application.use(admitOrigins(createOriginCheck([5020, 3020])));
  application.use(parseJsonBodies());
  page.serveFiles(application);
  application.use('/api', guardApi(checkToken));
  application.get('/', (_request, reply) => void reply.send('no page yet'));
  application.get('/api/thing', (_request, reply) => void reply.json({}));
  application.get('/api/missing', () => {
    throw new NotFoundError('There is none.', { code: 'NONE' });
  });
  application.get('/api/breaks', async () => Promise.reject(new Error('disk full')));
  application.get('/api/breaks-late', (_request, reply) => {
    reply.write('half');
    throw new Error('lost the rest');
  });
  application.use('/api', answerApiErrors(reportFault));
  page.serveAddresses(application);
  port = await listenOnLoopback(httpServer, 0);
});
beforeEach(() => {
  logged.mockClear();
  reportFault.mockClear();
});
afterAll(() => {
  httpServer.close();
  rmSync(folder, { recursive: true });
});

/** Sends the path unchanged; `fetch` would normalize it. */
async function send(address: string, method = 'GET', headers = {}, body = '') {
  const outgoing = request({ port, host: '127.0.0.1', path: address, method, headers });
  outgoing.end(body);
  const [reply] = (await once(outgoing, 'response')) as [IncomingMessage];
  const text = (await reply.setEncoding('utf8').toArray()).join('');
  return { status: reply.statusCode, headers: reply.headers, text };
}
const signedIn = { authorization: 'Bearer x' };

test.each([
  ['http://127.0.0.1:5020', true],
  ['http://localhost:5020', true],
  ['http://127.0.0.1:3020', true],
  ['http://localhost:3020', true],
  ['http://localhost:3021', false],
  ['https://localhost:5020', false],
  ['http://localhost:5020.site.example', false],
  ['https://site.example', false],
  ['null', false],
])('origin %s is allowed: %s', async (origin, isAdmitted) => {
  const reply = await send('/api/thing', 'GET', { ...signedIn, origin });
  expect(reply.status).toBe(isAdmitted ? 200 : 403);
  expect(reply.headers['access-control-allow-origin']).toBe(isAdmitted ? origin : undefined);
  if (isAdmitted) expect(reply.headers.vary).toContain('Origin');

  const preflight = await send('/api/thing', 'OPTIONS', {
    origin,
    'access-control-request-method': 'PUT',
    'access-control-request-headers': 'authorization,content-type',
  });
  expect(preflight.status).toBe(isAdmitted ? 204 : 403);
  if (!isAdmitted) return;
  expect(preflight.headers).toMatchObject({
    'access-control-allow-origin': origin,
    'access-control-allow-methods': 'GET,HEAD,PUT,PATCH,POST,DELETE',
    'access-control-allow-headers': 'authorization,content-type',
  });
});

test.each([
  ['/api/thing', { 'sec-fetch-site': 'cross-site' }, 403],
  ['/API/thing', { 'sec-fetch-site': 'same-site' }, 403],
  ['/api/thing', { 'sec-fetch-site': 'same-site', origin: 'http://localhost:3020' }, 200],
  ['/api/thing', { 'sec-fetch-site': 'same-origin' }, 200],
  ['/api/thing', { 'sec-fetch-site': 'none' }, 403],
  ['/', { 'sec-fetch-site': 'cross-site' }, 200],
])('%s with %j returns %i', async (address, headers, status) => {
  expect((await send(address, 'GET', { ...signedIn, ...headers })).status).toBe(status);
});

test('only the exact paths for local programs need no token', async () => {
  const open = [
    '/api/onboarding',
    '/api/onboarding/ai-agents?x=1',
    '/api/python-strategies/a/backtest',
    '/api/ai/trade-assistant',
    '/api/strategy-backtest/historical-bars/AAPL',
  ];
  const guarded = [
    '/api',
    '/api/settings',
    '/API/settings',
    '/api/onboardings',
    '/api/Onboarding/ai-agents',
    '/api/%6fnboarding',
    '/api/settings?/api/onboarding',
    '/api/ai/runs',
  ];
  // No route exists behind the guard.
  for (const address of open) expect((await send(address)).status, address).toBe(404);
  for (const address of guarded) expect((await send(address)).status, address).toBe(401);
});

test('an AppError is returned; any other error is logged, reported and hidden', async () => {
  const missing = await send('/api/missing', 'GET', signedIn);
  expect(missing.status).toBe(404);
  expect(JSON.parse(missing.text)).toEqual({
    success: false,
    error: 'There is none.',
    code: 'NONE',
  });
  expect(reportFault).not.toHaveBeenCalled();

  const broken = await send('/api/breaks', 'GET', signedIn);
  expect(broken.status).toBe(500);
  expect(JSON.parse(broken.text)).toEqual({ success: false, error: 'Internal server error.' });
  expect(reportFault).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ originalUrl: '/api/breaks' }),
    new Error('disk full'),
  );
  expect(logged.mock.lastCall).toEqual(['[API]', 'Unhandled route error:', new Error('disk full')]);

  await expect(send('/api/breaks-late', 'GET', signedIn)).rejects.toThrow();
});

test('the error for an invalid JSON body doesn’t quote the body', async () => {
  const json = { 'content-type': 'application/json' };
  const reply = await send('/api/settings', 'PUT', json, '{"secret":"hunter2",}');
  expect(reply.status).toBe(500);
  const output = JSON.stringify([reply.text, ...logged.mock.calls.flat().map(String)]);
  expect(output).toContain('Internal server error.');
  expect(output).not.toContain('hunter');
  expect(String(reportFault.mock.lastCall?.[1])).not.toContain('hunter');
});

test('serves the built page: its files, and its document for every address', async () => {
  expect((await send('/')).text).toBe('no page yet');
  expect((await send('/watchlist')).status).toBe(404);

  mkdirSync(path.join(folder, 'assets'));
  writeFileSync(path.join(folder, 'assets/main.js'), 'start()');
  writeFileSync(path.join(folder, 'index.html'), '<head><title>N</title></head><body>');
  for (const address of [
    '/',
    '/index.html',
    '/watchlist',
    '/ai-research/AAPL',
    '/apiary',
    '/assets',
  ]) {
    const { status, text, headers } = await send(address);
    expect({ status, headers }, address).toMatchObject({
      status: 200,
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': "frame-ancestors 'none'",
      },
    });
    expect(text, address).toMatch(/^<head><title>N<\/title><script .*<\/script><\/head><body>$/);
    const element = `<script type="application/json" id="${LOCAL_CLOUD_ELEMENT_ID}">`;
    const json = text.split(element)[1]!.split('</script>')[0]!;
    expect(JSON.parse(json), address).toEqual(localCloud);
  }
  // Served as a file, the document can't be framed either.
  expect((await send('//index.html')).headers).toMatchObject({
    'content-security-policy': "frame-ancestors 'none'",
  });
  // An update brings a new document, which names new assets.
  expect((await send('/')).headers['cache-control']).toBe('no-cache');
  const asset = await send('/assets/main.js');
  expect(asset.text).toBe('start()');
  expect(asset.headers['cache-control']).toBe('public, max-age=31536000, immutable');
  for (const address of ['/api', '/api/none', '/API/none']) {
    expect((await send(address, 'GET', signedIn)).status, address).toBe(404);
  }
});
