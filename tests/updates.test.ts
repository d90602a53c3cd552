/** Starts of a packaged app while a local feed offers an update. */
import { readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createElectronUpdater } from '../app/desktop/hosts/electron-updater';
import { createErrorReporter } from '../app/desktop/main-telemetry';
import { createMainWindow } from '../app/desktop/main-window';
import { readUpdateSettings } from '../app/desktop/updates/config';
import { checkBeforeLaunch } from '../app/desktop/updates/launch-check';
import { createOptionalUpdate } from '../app/desktop/updates/optional-update';
import { createProgressWindow } from '../app/desktop/updates/progress-window';
import { answerUpdateQuestions } from '../app/desktop/updates/update-questions';
import { createHostStandIn } from './helpers/desktop-host-stand-in';
import { startUpdateFeed, type UpdateFeed } from './helpers/update-feed';

let feed: UpdateFeed;
const installed = vi.fn();

beforeEach(async () => {
  feed = await startUpdateFeed();
  vi.spyOn(feed.facility, 'quitAndInstall').mockImplementation(installed);
  installed.mockReset();
  vi.stubEnv('NIMBREL_UPDATE_BASE_URL', `${feed.url}/`);
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockReturnValue();
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  await feed.stop();
});

/** Starts the launch check like the app, with a main window to notify. */
async function startCheck(settings = readUpdateSettings()) {
  const desktop = createHostStandIn({
    isPackaged: true,
    userDataFolder: feed.folder,
    loadUpdater: async () => createElectronUpdater(feed.facility),
  });
  const { host, journal, windows } = desktop;
  const mainWindow = createMainWindow(host, 'http://127.0.0.1:5020');
  await mainWindow.open();
  const report = createErrorReporter(mainWindow);
  const optionalUpdate = createOptionalUpdate(mainWindow, report);
  answerUpdateQuestions(host, optionalUpdate, report);
  const progressWindow = createProgressWindow(host);
  journal.length = 0;
  let hasGoneOn = false;
  const goesOn = checkBeforeLaunch({ host, settings, progressWindow, optionalUpdate, report }).then(
    () => void (hasGoneOn = true),
  );
  const getPushes = (channel: string) =>
    windows[0]!.pushes.filter(([name]) => name === channel).map(([, payload]) => payload);
  return { ...desktop, optionalUpdate, goesOn, hasGoneOn: () => hasGoneOn, getPushes };
}

const failureBox =
  /^warning box .*: Nimbrel could not check for beta updates\.\n(.*)\n\nThe app will continue launching with the installed beta build\. \[Continue\]$/s;

test('installs a required update instead of starting', async () => {
  feed.release.policy = {
    installMode: 'optional',
    versions: { '1.3.0-beta.2': { minimumSupportedVersion: '1.3.0-beta.2', message: '<Must>' } },
  };
  const { journal, windows, hasGoneOn } = await startCheck();
  await vi.waitFor(() => expect(installed).toHaveBeenCalledWith(false, true));
  expect(hasGoneOn()).toBe(false);
  expect(journal).toEqual(['window Updating Nimbrel']);
  const { addresses, calls } = windows[1]!;
  expect(decodeURIComponent(addresses[0]!)).toContain('<p>&lt;Must&gt;</p>');
  expect(calls.slice(-2)).toEqual([
    ['setUpdateProgress', 100, '293.0 KB of 293.0 KB'],
    ['setUpdateStatus', 'Installing...'],
  ]);

  const configFile = path.join(feed.folder, 'app-update.yml');
  expect(await readFile(configFile, 'utf8')).toBe(
    `provider: generic\nurl: "${feed.url}"\nchannel: "beta"\nupdaterCacheDirName: "nimbrel-updater"\n`,
  );
  if (process.platform !== 'win32') expect((await stat(configFile)).mode & 0o777).toBe(0o600);
});

test('downloads an optional update in the background, and lets the user decide', async () => {
  feed.release.policy = { installMode: 'optional', message: 'Faster' };
  let send!: () => void;
  feed.release.delay = new Promise((resolve) => (send = resolve));
  const { journal, ask, goesOn, getPushes } = await startCheck();
  await goesOn;
  const { version } = feed.release;
  expect(await ask('updater:get-pending')).toBeNull();
  expect(await ask('updater:get-download-progress')).toEqual({
    percent: 0,
    transferred: 0,
    total: 0,
    bytesPerSecond: 0,
    version,
  });
  send();
  const ready = { version, message: 'Faster' };
  await vi.waitFor(() => expect(getPushes('updater:update-ready')).toEqual([ready]));
  expect(getPushes('updater:download-progress').at(-1)).toMatchObject({ percent: 100, version });
  expect(await ask('updater:get-pending')).toEqual(ready);
  expect(await ask('updater:get-download-progress')).toBeNull();
  expect(journal).toEqual([]);

  expect(await ask('updater:restart-and-install')).toBe(true);
  expect(installed).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(installed).toHaveBeenCalledWith(false, true));
});

test('rejects an update signed by another publisher', async () => {
  const packaged = path.join(feed.folder, 'packaged.yml');
  await writeFile(packaged, 'provider: generic\npublisherName:\n  - Nimbrel Ltd\nurl: x\n');
  // Replaces Windows, which checks the signature.
  feed.facility.verifyUpdateCodeSignature = async (publishers) => `not by ${publishers.join()}`;
  const { journal, goesOn } = await startCheck(readUpdateSettings('win32', '', packaged));
  await goesOn;
  expect(journal.at(-1)).toContain('not signed by the application owner: not by Nimbrel Ltd');
  expect(installed).not.toHaveBeenCalled();
});

test('never installs a damaged update, and starts without it', async () => {
  feed.release.installer = Buffer.alloc(feed.release.installer.length);
  const required = await startCheck();
  await required.goesOn;
  expect(required.journal).toEqual([
    'window Updating Nimbrel',
    expect.stringMatching(failureBox) as string,
  ]);
  expect(required.journal[1]).toContain('sha512 checksum mismatch');

  feed.release.policy = { installMode: 'optional' };
  const optional = await startCheck();
  await optional.goesOn;
  const message = expect.stringContaining('sha512 checksum mismatch') as string;
  await vi.waitFor(() =>
    expect(optional.getPushes('updater:download-error')).toEqual([{ message }]),
  );
  expect(optional.getPushes('telemetry:main-error')).toMatchObject([
    { kind: 'optional_update_download_failed', message },
  ]);
  expect(await optional.ask('updater:get-pending')).toBeNull();
  expect(await optional.ask('updater:get-download-progress')).toBeNull();
  expect(installed).not.toHaveBeenCalled();
});

test('stops waiting for a slow download, which continues', async () => {
  vi.stubEnv('NIMBREL_UPDATE_TIMEOUT_MS', '200');
  let send!: () => void;
  feed.release.delay = new Promise((resolve) => (send = resolve));
  const { journal, windows, goesOn } = await startCheck();
  await goesOn;
  expect(journal[1]).toMatch(/: Nimbrel could not finish the beta update check\.\nThe app will/);
  const downloaded = vi.fn();
  feed.facility.once('update-downloaded', downloaded);
  send();
  await vi.waitFor(() => expect(downloaded).toHaveBeenCalled());
  expect(installed).not.toHaveBeenCalled();
  expect(windows[1]?.calls).toEqual([]);
});

test('starts if an installation fails', async () => {
  installed.mockImplementation(() => feed.facility.emit('error', new Error('No room')));
  const { journal, goesOn } = await startCheck();
  await goesOn;
  expect(failureBox.exec(journal[1]!)?.[1]).toBe('No room');
});

test('starts immediately without an update or a feed', async () => {
  feed.release.version = '1.3.0-beta.1';
  const upToDate = await startCheck();
  await upToDate.goesOn;
  expect(upToDate.journal).toEqual([]);

  feed.release.version = '';
  const lost = await startCheck();
  await lost.goesOn;
  expect(lost.journal).toEqual([expect.stringMatching(failureBox)]);

  vi.stubEnv('NIMBREL_DISABLE_AUTO_UPDATE', 'true');
  const switchedOff = await startCheck();
  await switchedOff.goesOn;
  expect(switchedOff.journal).toEqual([]);
});

test.each<[NodeJS.Platform, NodeJS.ProcessEnv, string]>([
  ['win32', {}, 'https://releases.example/beta/win'],
  ['darwin', {}, 'https://releases.example/beta/mac'],
  ['linux', {}, 'https://releases.example/beta'],
  ['win32', { NIMBREL_WIN_UPDATE_BASE_URL: 'https://win.example' }, 'https://win.example'],
  [
    'darwin',
    { NIMBREL_UPDATE_BASE_URL: 'https://all.example', NIMBREL_MAC_UPDATE_BASE_URL: 'https://mac' },
    'https://all.example',
  ],
])('%s with %j reads %s', (platform, env, feedUrl) => {
  vi.stubEnv('NIMBREL_UPDATE_BASE_URL', '');
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  const settings = readUpdateSettings(platform, 'https://releases.example/beta');
  expect(settings).toMatchObject({ feedUrl, policyUrl: `${feedUrl}/release-policy.json` });
});
