/** A local feed of release files, and the real electron-updater that reads it. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, request, type RequestOptions } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { configureRequestUrl, HttpExecutor, type DownloadOptions } from 'builder-util-runtime';
import electronUpdater from 'electron-updater';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';

/** Electron's own network module is missing in plain Node. */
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

export async function startUpdateFeed() {
  const installer = randomBytes(300_000);
  const sha512 = createHash('sha512').update(installer).digest('base64');
  /** The offered release. Without a version, the feed has no list of releases. */
  const release = {
    version: '1.3.0-beta.2',
    installer,
    /** `release-policy.json`, when there is one. */
    policy: undefined as object | undefined,
    /** Resolves before the installer is sent. */
    delay: Promise.resolve(),
  };
  const server = createServer((question, reply) => {
    void (async () => {
      const file = new URL(question.url!, 'http://feed').pathname;
      // Its name ends with the system's, except on Windows.
      if (release.version && /^\/releases\/beta(-\w+)?\.yml$/.test(file)) {
        const entry = `url: setup.exe\n    sha512: ${sha512}\n    size: ${installer.length}`;
        reply.end(
          `version: ${release.version}\nfiles:\n  - ${entry}\npath: setup.exe\nsha512: ${sha512}\n`,
        );
      } else if (file === '/releases/setup.exe') {
        await release.delay;
        reply.end(release.installer);
      } else if (release.policy && file === '/releases/release-policy.json') {
        reply.end(JSON.stringify(release.policy));
      } else {
        reply.statusCode = 404;
        reply.end();
      }
    })();
  });
  const port = await listenOnLoopback(server, 0);
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-updater-'));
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

  return {
    url: `http://127.0.0.1:${port}/releases`,
    release,
    facility,
    /** Contains the downloads. Deleted by `stop`. */
    folder,
    async stop(): Promise<void> {
      await closeNow(server);
      await rm(folder, { recursive: true });
    },
  };
}

export type UpdateFeed = Awaited<ReturnType<typeof startUpdateFeed>>;
