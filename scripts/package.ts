/**
 * `npm run package`: the app as it is installed, in `release/`. With `-- --installer` the system's
 * installer as well, and the files by which installed apps find it as an update. See docs/packaging.md.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build, Platform, type Configuration } from 'electron-builder';
import { buildPage, buildServer } from './build';
import { electronFolder, getElectron } from './electron-runtime';

const root = path.resolve(import.meta.dirname, '..');
const app = path.join(root, 'app');

/** What a build is configured with lies beside the source, but not always in git. */
const ownFiles = ['firebase-config.json', 'desktop-config.json', 'beta-allowlist.json'];
/** Keys and trades. Never shipped, even when somebody has committed them. */
const privateFiles = ['.env', 'ib_activity_report.csv'];
/** The frozen Python interpreter, where one was made. */
const pythonRunner = 'desktop/python-runner';

/**
 * The files that the app reads from the disk, relative to `app/`. Only what git knows: a run of the
 * server may have left somebody's data beside them.
 */
function findShippedFiles(): string[] {
  const tracked = execFileSync('git', ['ls-files', '-z'], { cwd: app, encoding: 'utf8' });
  return [
    ...tracked
      .split('\0')
      .filter((file) => file && !privateFiles.includes(file))
      .filter((file) => !/^page\/|\.tsx?$|(^|\/)tsconfig[^/]*$/.test(file)),
    ...ownFiles.filter((file) => existsSync(path.join(app, file))),
    ...(existsSync(path.join(app, pythonRunner)) ? [`${pythonRunner}/**`] : []),
  ];
}

export interface PackageOptions {
  /** Gets the package, in a folder named after the system. */
  output: string;
  /** Whether Electron's runtime is there. Without it the package holds only what is the app's own. */
  hasRuntime: boolean;
  installer?: boolean;
}

export async function packageApp(options: PackageOptions): Promise<void> {
  const { output, hasRuntime, installer = false } = options;
  const work = await mkdtemp(path.join(tmpdir(), 'nimbrel-package-'));
  const built = path.join(work, 'built');
  try {
    // Into empty folders, so that nothing of an earlier build comes along.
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
      // The contents of `app/` lie at the root of the archive.
      files: [
        'package.json',
        { from: built, to: '.', filter: ['**/*', '!**/*.map'] },
        { from: 'app', to: '.', filter: shipped },
      ],
      // Other programs can't read an archive. Named by where they come from.
      asarUnpack: shipped.map((file) => `app/${file}`),
      extraMetadata: { main: 'dist/desktop/main.js', updateFeedUrl: feedUrl },
      npmRebuild: false,
      mac: { target: ['dmg', 'zip'], category: 'public.app-category.finance' },
      win: { target: 'nsis' },
      linux: { target: 'AppImage', category: 'Office' },
      publish: feedUrl ? { provider: 'generic', url: feedUrl, channel: 'beta' } : null,
    };
    // An empty runtime has the form that Linux expects; what is the app's own is the same anywhere.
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
