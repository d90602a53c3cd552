/** The real auto-update facility, in plain Node, against a feed on this computer. */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, request, type RequestOptions } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { configureRequestUrl, HttpExecutor, type DownloadOptions } from 'builder-util-runtime';
import electronUpdater from 'electron-updater';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createElectronUpdater } from '../app/desktop/hosts/electron-updater';
import type { UpdateProgress } from '../app/desktop/hosts/host';

/** Electron's own network is not there. */
class NodeExecutor extends HttpExecutor<ReturnType<typeof request>> {
  createRequest = (options: RequestOptions, callback: (response: unknown) => void) =>
    request(options, callback);

  download(url: URL, destination: string, options: DownloadOptions): Promise<string> {
    const target: RequestOptions = {};
    configureRequestUrl(url, target);
    return options.cancellationToken.createPromise((resolve, reject, onCancel) => {
      const callback = (error: Error | null) => (error ? reject(error) : resolve(destination));
      this.doDownload(
        target,
        { destination, options, onCancel, callback, responseHandler: null },
        0,
      );
    });
  }
}

const installer = randomBytes(300_000);
const sha512 = createHash('sha512').update(installer).digest('base64');
let version: string;
let sent: Buffer;
const feed = createServer((question, reply) => {
  const file = new URL(question.url!, 'http://feed').pathname;
  // Its name ends with the system's, except on Windows.
  if (version && /^\/releases\/beta(-\w+)?\.yml$/.test(file)) {
    const entry = `url: setup.exe\n    sha512: ${sha512}\n    size: ${installer.length}`;
    reply.end(`version: ${version}\nfiles:\n  - ${entry}\npath: setup.exe\nsha512: ${sha512}\n`);
  } else {
    reply.statusCode = file === '/releases/setup.exe' ? 200 : 404;
    reply.end(sent);
  }
});
let folder: string;
let updater: ReturnType<typeof createElectronUpdater>;

beforeEach(async () => {
  version = '1.3.0-beta.2';
  sent = installer;
  folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-updater-'));
  await once(feed.listen(0, '127.0.0.1'), 'listening');
  const facility = new electronUpdater.NsisUpdater(null, {
    version: '1.3.0-beta.1',
    name: 'nimbrel',
    isPackaged: true,
    appUpdateConfigPath: path.join(folder, 'app-update.yml'),
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: async () => undefined,
    relaunch: () => undefined,
    quit: () => undefined,
    onQuit: () => undefined,
  });
  Object.assign(facility, { httpExecutor: new NodeExecutor(), disableDifferentialDownload: true });
  updater = createElectronUpdater(facility);
  const configFile = path.join(folder, 'app-update.yml');
  await writeFile(configFile, 'provider: generic\nupdaterCacheDirName: nimbrel-updater\n');
  const quiet = () => undefined;
  updater.configure({
    feedUrl: `http://127.0.0.1:${(feed.address() as AddressInfo).port}/releases`,
    channel: 'beta',
    configFile,
    log: { info: quiet, warn: quiet, error: quiet },
  });
});
afterEach(async () => {
  feed.closeAllConnections();
  feed.close();
  await rm(folder, { recursive: true });
});

test('a newer version is offered and, when asked for, downloaded', async () => {
  expect(await updater.check()).toEqual({ isAvailable: true, version });
  const steps: UpdateProgress[] = [];
  expect(await updater.download((step) => steps.push(step))).toEqual({ version });
  expect(steps.at(-1)).toMatchObject({ percent: 100, transferred: installer.length });
});

test('an older version is no offer', async () => {
  version = '1.2.9';
  expect(await updater.check()).toEqual({ isAvailable: false, version });
});

test('a damaged download is refused', async () => {
  sent = Buffer.from(installer).fill(0, 1000, 1001);
  await updater.check();
  await expect(updater.download(() => undefined)).rejects.toThrow('sha512 checksum mismatch');
});

test('a feed without a word about versions is a failure, not "no update"', async () => {
  version = '';
  await expect(updater.check()).rejects.toThrow('404');
});
