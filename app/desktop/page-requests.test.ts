/** Permissions, links and notifications of the page. */
import { afterEach, expect, test, vi } from 'vitest';
import { createHostStandIn } from '../../tests/helpers/desktop-host-stand-in';
import { openExternalAddress } from './external-address';
import { readDesktopTelemetryConfig } from './main-telemetry';
import { createMainWindow, isPermitted } from './main-window';
import { showNotification } from './notifications';

afterEach(() => vi.unstubAllEnvs());

const origin = 'http://127.0.0.1:5020';

test('only sign-in pages open in the app; web and mail links open in the browser', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.stubEnv('FIREBASE_PROJECT_ID', 'ours');
  const { host, journal, windows } = createHostStandIn();
  await createMainWindow(host, origin).open();
  const { popupFor, onRefusedAddress } = windows[0]!.options.page!;
  const isPopup = (address: string) => popupFor(address) !== null;
  for (const address of ['about:blank', 'https://ours.firebaseapp.com/__/auth/handler?x=1']) {
    expect([address, isPopup(address)]).toEqual([address, true]);
  }
  const refused = [
    'http://ours.firebaseapp.com/__/auth/handler',
    'https://theirs.firebaseapp.com/__/auth/handler',
    'https://ours.web.app/',
    'https://sites.google.com/',
    'http://127.0.0.1:5021/',
    'mailto:help@site.example',
    'file:///etc/passwd',
    'vscode://open',
    'nonsense',
  ];
  for (const address of refused) {
    expect([address, isPopup(address)]).toEqual([address, false]);
    onRefusedAddress(address);
  }
  expect(journal.slice(1)).toEqual(refused.slice(0, 6).map((address) => `opens ${address}`));
});

test.each([
  ['', 'External URL is required.'],
  [undefined, 'External URL is required.'],
  ['nonsense', 'Invalid URL'],
  ['ftp://site.example/', 'Unsupported external URL protocol: ftp:'],
])('the address "%s" is rejected', async (address, reason) => {
  await expect(openExternalAddress(createHostStandIn().host, address)).rejects.toThrow(reason);
});

test.each([
  ['media', ['audio'], `${origin}/`, true],
  ['media', [], `${origin}/chart`, true],
  ['media', ['audio', 'video'], `${origin}/`, false],
  ['media', ['audio'], 'http://127.0.0.1:5021/', false],
  ['media', ['audio'], '', false],
  ['fullscreen', [], `${origin}/`, true],
  ['clipboard-sanitized-write', [], `${origin}/`, true],
  ['clipboard-read', [], `${origin}/`, false],
  ['geolocation', [], `${origin}/`, false],
])('permission %s %j for %s: %s', (permission, mediaTypes, requestingUrl, expected) => {
  expect(isPermitted({ permission, mediaTypes, requestingUrl }, origin)).toBe(expected);
});

test('a notification is truncated to what systems show, and a click focuses the window', async () => {
  const { host, notices } = createHostStandIn();
  const focus = vi.fn();
  const show = (request: unknown) => showNotification(host, { focus }, request);
  const blankAtCut = `${'a'.repeat(118)} ${'b'.repeat(20)}`;
  const pairAtCut = `${'a'.repeat(118)}😀${'b'.repeat(20)}`;
  expect(await show({ title: '\tBUY\n\u0000 AAPL ', body: 7 })).toEqual({ ok: true });
  await show({ title: 'a'.repeat(130), silent: false });
  await show({ title: blankAtCut, body: 'b'.repeat(240) });
  await show({ title: pairAtCut, body: 'b'.repeat(241) });
  expect(notices).toMatchObject([
    { title: 'BUY AAPL', body: '', silent: true },
    { title: `${'a'.repeat(119)}…`, silent: false },
    { title: `${'a'.repeat(118)}…`, body: 'b'.repeat(240) },
    { title: `${'a'.repeat(118)}…`, body: `${'b'.repeat(239)}…` },
  ]);
  notices[0]!.onClick();
  expect(focus).toHaveBeenCalledOnce();
});

test('returns why a notification isn’t shown', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const mainWindow = { focus: () => undefined };
  const { host } = createHostStandIn();
  const ask = (changes: object, request: unknown = { title: 'A signal' }) =>
    showNotification({ ...host, ...changes }, mainWindow, request);
  const capabilities = { ...host.capabilities, notifications: false };
  const isFocused = async () => true;
  const notify = () => Promise.reject(new Error('No service'));
  expect(await ask({ capabilities }, undefined)).toEqual({ ok: false, reason: 'unsupported' });
  expect(await ask({ isFocused }, { title: ' \n' })).toEqual({
    ok: false,
    reason: 'missing_title',
  });
  expect(await ask({ isFocused })).toEqual({ ok: false, reason: 'app_focused' });
  expect(await ask({ notify })).toEqual({ ok: false, reason: 'failed' });
});

test.each([
  [true, '', 'production', true],
  [true, '', 'test', false],
  [true, 'off', '', false],
  [false, '', 'production', false],
  [false, 'perhaps', '', false],
  [false, ' Yes ', '', true],
])(
  'packaged %s, TELEMETRY_ENABLED="%s", NODE_ENV=%s: reports %s',
  (isPackaged, setting, environment, enabled) => {
    vi.stubEnv('TELEMETRY_ENABLED', setting);
    vi.stubEnv('TELEMETRY_ERROR_ENDPOINT', 'https://reports.example');
    vi.stubEnv('VITE_TELEMETRY_ENABLED', '');
    vi.stubEnv('NODE_ENV', environment);
    vi.stubEnv('NIMBREL_UPDATE_CHANNEL', '');
    expect(readDesktopTelemetryConfig(createHostStandIn({ isPackaged }).host)).toEqual({
      enabled,
      errorEndpoint: 'https://reports.example',
      appVersion: '1.3.0-beta.1',
      platform: process.platform,
      buildChannel: 'beta',
      environment: isPackaged ? 'production' : 'development',
      isPackaged,
    });
  },
);
