/**
 * `npm run package`: builds the installable app in `release/`. `-- --installer` also builds the
 * system's installer and the update feed. See docs/packaging.md.
 */
import { existsSync, readdirSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build, Platform, type Configuration } from 'electron-builder';
import { buildPage, buildServer } from './build';
import { electronFolder, getElectron } from './electron-runtime';

const root = path.resolve(import.meta.dirname, '..');
const app = path.join(root, 'app');

/** Build configuration of a release. */
const ownFiles = ['firebase-config.json', 'desktop-config.json', 'beta-allowlist.json'];
/** The frozen Python interpreter, if one was built. */
const pythonRunner = 'desktop/python-runner';
/** Generated folders, of which `run/` holds private data, and the page, which is built. */
const unshippedFolders = ['run', 'dist', 'build', 'page', pythonRunner];
const shippedFiles =
  /\.py$|^(knowledge|prompts)\/|^(python_strategy_lab\/contract\.md|realtime_news\/feeds\.json|scanner_config\.json)$/;

function listFiles(folder: string): string[] {
  return readdirSync(path.join(app, folder), { withFileTypes: true }).flatMap((entry) => {
    const file = path.posix.join(folder, entry.name);
    if (!entry.isDirectory()) return file;
    return unshippedFolders.includes(file) ? [] : listFiles(file);
  });
}

/** Files that the app reads from disk, relative to `app/`. */
function findShippedFiles(): string[] {
  return [
    ...listFiles('.').filter((file) => shippedFiles.test(file)),
    ...ownFiles.filter((file) => existsSync(path.join(app, file))),
    ...(existsSync(path.join(app, pythonRunner)) ? [`${pythonRunner}/**`] : []),
  ];
}

export interface PackageOptions {
  /** Output folder of the package, named after the platform. */
  output: string;
  /**
   * Whether Electron's runtime is available. Without it, the package contains only the app's own
   * files.
   */
  hasRuntime: boolean;
  installer?: boolean;
}

export async function packageApp(options: PackageOptions): Promise<void> {
  const { output, hasRuntime, installer = false } = options;
  const work = await mkdtemp(path.join(tmpdir(), 'nimbrel-package-'));
  const built = path.join(work, 'built');
  try {
    // Emptied first, so that no file of an earlier build is included.
    await Promise.all([
      buildServer(path.join(built, 'dist')),
      buildPage(path.join(built, 'build')),
    ]);
    const shipped = findShippedFiles();
    const feedUrl = process.env['NIMBREL_RELEASE_URL'] || undefined;
    const config: Configuration = {
      appId: 'com.nimbrel.desktop',
      productName: 'Nimbrel',
      directories: { output },
      electronDist: hasRuntime
        ? path.join(electronFolder, 'dist')
        : await makeEmptyRuntime(path.join(work, 'runtime')),
      // The contents of `app/` are at the root of the archive.
      files: [
        'package.json',
        { from: built, to: '.', filter: ['**/*', '!**/*.map'] },
        { from: 'app', to: '.', filter: shipped },
      ],
      // Other programs can't read an archive, so these files are copied next to it.
      asarUnpack: shipped.map((file) => `app/${file}`),
      extraMetadata: { main: 'dist/desktop/main.js', updateFeedUrl: feedUrl },
      npmRebuild: false,
      mac: { target: ['dmg', 'zip'], category: 'public.app-category.finance' },
      win: { target: 'nsis' },
      linux: { target: 'AppImage', category: 'Office' },
      publish: feedUrl ? { provider: 'generic', url: feedUrl, channel: 'beta' } : null,
    };
    // An empty runtime with Linux's layout; the app's own files are the same on every platform.
    const platform = hasRuntime ? Platform.current() : Platform.LINUX;
    await build({
      projectDir: root,
      targets: platform.createTarget(installer ? undefined : 'dir'),
      publish: 'never',
      config,
    });
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

async function makeEmptyRuntime(folder: string): Promise<string> {
  const program = path.join(folder, 'electron');
  await mkdir(folder);
  await writeFile(
    program,
    "#!/bin/sh\necho 'This package was made without a runtime.' >&2\nexit 1\n",
  );
  await chmod(program, 0o755);
  return folder;
}

if (process.argv[1] === import.meta.filename) {
  const installer = process.argv.includes('--installer');
  const hasRuntime = (await getElectron(path.join(app, 'run'))) !== null;
  if (installer && !hasRuntime) {
    console.error("An installer needs Electron's runtime, which can't be fetched here.");
    process.exit(1);
  }
  await packageApp({ output: path.join(root, 'release'), hasRuntime, installer });
  if (!hasRuntime) {
    console.log(
      "\nElectron's runtime is missing: the package can't be started, but its archive is whole.",
    );
  }
}
