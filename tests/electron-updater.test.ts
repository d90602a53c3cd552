/** The real electron-updater in plain Node, with a local feed. */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createElectronUpdater } from '../app/desktop/hosts/electron-updater';
import type { UpdateProgress } from '../app/desktop/hosts/host';
import { startUpdateFeed, type UpdateFeed } from './helpers/update-feed';

let feed: UpdateFeed;
let updater: ReturnType<typeof createElectronUpdater>;

beforeEach(async () => {
  feed = await startUpdateFeed();
  updater = createElectronUpdater(feed.facility);
  const configFile = path.join(feed.folder, 'app-update.yml');
  await writeFile(configFile, 'provider: generic\nupdaterCacheDirName: nimbrel-updater\n');
  const quiet = () => undefined;
  updater.configure({
    feedUrl: feed.url,
    channel: 'beta',
    configFile,
    log: { info: quiet, warn: quiet, error: quiet },
  });
});
afterEach(() => feed.stop());

test('offers a newer version, and downloads it on request', async () => {
  const { version, installer } = feed.release;
  expect(await updater.check()).toEqual({ isAvailable: true, version });
  const steps: UpdateProgress[] = [];
  expect(await updater.download((step) => steps.push(step))).toEqual({ version });
  expect(steps.at(-1)).toMatchObject({ percent: 100, transferred: installer.length });
});

test('ignores an older version', async () => {
  feed.release.version = '1.2.9';
  expect(await updater.check()).toEqual({ isAvailable: false, version: '1.2.9' });
});

test('rejects a damaged download', async () => {
  feed.release.installer = Buffer.alloc(feed.release.installer.length);
  await updater.check();
  await expect(updater.download(() => undefined)).rejects.toThrow('sha512 checksum mismatch');
});

test('a feed without versions is an error, not "no update"', async () => {
  feed.release.version = '';
  await expect(updater.check()).rejects.toThrow('404');
});

test('reports an installation that can’t start', async () => {
  await expect(updater.quitAndInstall()).rejects.toThrow('No update filepath provided');
});
