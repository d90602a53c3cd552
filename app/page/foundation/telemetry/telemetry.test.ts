/*
 * Drives the real telemetry object through injected services (a config reader, an analytics stub,
 * a token reader and a clock) and a stubbed global fetch. Each test creates its own instance with
 * `start`, calls the returned functions, lets the queued work finish, and then inspects what
 * reached the two stubs. The stubs and the clock are shared by the whole module, so the hooks
 * reset them around each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TelemetryRuntimeConfig } from '../../../shared/desktop-bridge';
import { createTelemetry } from './telemetry';

const config: TelemetryRuntimeConfig = {
  enabled: true,
  errorEndpoint: 'https://errors.example/report',
  appVersion: '1.4.0 beta/rc',
  platform: 'darwin',
  buildChannel: 'beta',
  environment: 'production',
  isPackaged: true,
};
/**
 * The parameters expected with every event. The space and the slash of the configured version come
 * out as underscores, and `debug_mode` is absent because it is null unless debugging is on.
 */
const appParams = {
  app_version: '1.4.0_beta_rc',
  platform: 'darwin',
  build_channel: 'beta',
  environment: 'production',
  is_packaged: true,
};

const analytics = { logEvent: vi.fn(), setUserId: vi.fn() };
const post = vi.fn<typeof fetch>();
/**
 * In milliseconds. `start` reads it through a closure, so a test can move the time after creating
 * the instance.
 */
let clock = 0;

function start(changes: Partial<TelemetryRuntimeConfig> = {}, token: string | null = 'token') {
  return createTelemetry({
    readConfig: async () => ({ ...config, ...changes }),
    startAnalytics: async () => analytics,
    readToken: async () => token,
    now: () => clock,
  });
}

/** Waits for pending work. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
const sentEvents = () => analytics.logEvent.mock.calls.map(([name]) => name as string);

beforeEach(() => {
  clock = 0;
  vi.stubGlobal('fetch', post.mockReset().mockResolvedValue(new Response()));
});
afterEach(() => {
  vi.unstubAllGlobals();
  analytics.logEvent.mockReset();
  analytics.setUserId.mockReset();
});

test('sends only allowed events and parameters, with private text redacted', async () => {
  const { trackEvent } = start();
  const params = {
    feature: 'orders of jo@example.com',
    status_code_bucket: Number.NaN,
    fatal: false,
    route: null,
    account: 'DU123',
  };
  trackEvent('order_action', params);
  // The cast gets an unlisted name past the type checker, to reach the check at run time.
  trackEvent('order_placed' as 'order_action', params);
  await settle();
  // The start event comes first although the order event was tracked before it. Of the parameters,
  // NaN, null and the unlisted `account` are dropped, while false is kept.
  expect(analytics.logEvent.mock.calls).toEqual([
    ['app_start', { ...appParams, feature: 'app', action: 'start', status: 'enabled' }],
    ['order_action', { ...appParams, feature: 'orders of <email>', fatal: false }],
  ]);
});

test('reports a recurring error once, and again after 30 seconds without it', async () => {
  const { reportError } = start();
  const error = new Error('Lost AAPL');
  // 0 is reported. 20 and 45 come 20 and 25 seconds after the previous occurrence, so they are
  // suppressed, even though 45 is far from the first report. 75 comes exactly 30 seconds after 45,
  // which is no longer recent.
  for (const second of [0, 20, 45, 75]) {
    clock = second * 1000;
    reportError(error, { source: 'api' });
    await settle();
  }
  expect(sentEvents()).toEqual(['app_start', 'app_error', 'app_error']);
  expect(post).toHaveBeenCalledTimes(2);
  const [address, request] = post.mock.lastCall ?? [];
  expect(address).toBe(config.errorEndpoint);
  expect(request?.headers).toMatchObject({ Authorization: 'Bearer token' });
  expect(JSON.parse(request?.body as string)).toMatchObject({
    message: 'Lost <symbol>',
    severity: 'error',
    app: appParams,
    occurredAt: '1970-01-01T00:01:15.000Z',
  });
});

test.each([
  ['nobody is signed in', {}, null],
  ['the endpoint isn’t encrypted', { errorEndpoint: 'http://e.example' }, 'x'],
])('posts no error report when %s', async (_title, changes, token) => {
  start(changes, token).reportError('thrown text', { source: 'renderer' });
  await settle();
  expect(sentEvents()).toContain('app_error');
  expect(post).not.toHaveBeenCalled();
});

test('sends nothing when disabled', async () => {
  const { trackEvent, reportError, setTelemetryUser } = start({ enabled: false });
  trackEvent('login');
  reportError(new Error('x'), { source: 'api' });
  await setTelemetryUser('uid');
  await settle();
  expect([analytics.logEvent, analytics.setUserId, post].flatMap((f) => f.mock.calls)).toEqual([]);
});

test('identifies the user by a hash, and clears it on sign-out', async () => {
  const { setTelemetryUser } = start();
  // Deliberately not awaited: the sign-out overtakes the pending sign-in, whose hash must then
  // never reach analytics. So the first recorded call is the null.
  const signIn = setTelemetryUser('uid');
  await setTelemetryUser(null);
  await signIn;
  await setTelemetryUser('uid');
  expect(analytics.setUserId.mock.calls).toEqual([
    [null],
    // The first half of the SHA-256 digest.
    ['17b788a70eeccbdc2fcb2d2d3db216c0'],
  ]);
});
