/** The app's folders, the Python that runs its helpers, and what every child process is given. */
import type { SpawnOptions } from 'node:child_process';
import path from 'node:path';
import { SECRET_SETTING_KEYS } from './app-settings-schema';
import { findAppRoot } from './platform/app-root';
import { buildCertificateEnv } from './python-certificates';
import {
  buildDesktopPath,
  getUserConfigFolder,
  isPathLike,
  pathsOf,
  thisMachine,
  type Machine,
} from './search-path';

const APP_ARCHIVE_NAME = 'app.asar';

/** The folders of an app that lies in `appRoot`. */
export function resolveRuntimeFolders(appRoot: string, machine: Machine = thisMachine) {
  const { env } = machine;
  const paths = pathsOf(machine);
  const isPackaged = paths.basename(appRoot) === APP_ARCHIVE_NAME;
  const userDataRoot = env['QELT_USER_DATA_DIR'] || getUserConfigFolder('Nimbrel', machine);
  const dataRoot = env['QELT_DATA_ROOT'] || (isPackaged ? userDataRoot : appRoot);
  return {
    /** Scripts and data that other programs read can't lie inside the archive. */
    filesRoot: isPackaged ? `${appRoot}.unpacked` : appRoot,
    // Children have working folders of their own, so a relative folder would mean another one there.
    userDataRoot: paths.resolve(userDataRoot),
    dataRoot: paths.resolve(dataRoot),
  };
}

export const APP_ROOT = findAppRoot();
const folders = resolveRuntimeFolders(APP_ROOT);

/** The read-only files that ship with the app: helper scripts, prompts, configuration. */
export const APP_FILES_ROOT = folders.filesRoot;
export const APP_USER_DATA_ROOT = folders.userDataRoot;
/** Everything that the app writes while it runs. */
export const APP_DATA_ROOT = folders.dataRoot;

export function resolveRuntimeDataPath(...segments: string[]): string {
  return path.join(APP_DATA_ROOT, ...segments);
}

/** The interpreters to try, best first: those found on disk, then the bare names. */
export function getPythonCandidates(
  machine: Machine = thisMachine,
  filesRoot: string = APP_FILES_ROOT,
): string[] {
  const { env, platform, exists } = machine;
  const frozenRunner = pathsOf(machine).join(
    filesRoot,
    'desktop',
    'python-runner',
    'qelt-python-runner',
    'qelt-python-runner',
  );
  const frozenRunners = [frozenRunner, `${frozenRunner}.exe`];
  const candidates = [
    env['QELT_PYTHON_RUNNER'],
    ...(platform === 'win32' ? frozenRunners.reverse() : frozenRunners),
    env['PYTHON_BIN'],
    env['PYTHON'],
    '/opt/homebrew/bin/python3.14',
    '/opt/homebrew/bin/python3',
    '/usr/local/bin/python3',
    '/usr/bin/python3',
    'python3',
    'python',
  ].filter((candidate): candidate is string => Boolean(candidate));
  return [...new Set(candidates)].filter(
    (candidate) => !isPathLike(candidate) || exists(candidate),
  );
}

/**
 * Keys that reach a child only when its caller names them: agent tools read their environment and
 * run without asking for permission.
 */
const withheldVariables = [
  ...SECRET_SETTING_KEYS,
  'ALPACA_MARKET_DATA_API_SECRET_KEY',
  'ALPACA_DATA_API_SECRET_KEY',
  'NIMBREL_GOOGLE_OAUTH_CLIENT_SECRET',
  'GOOGLE_OAUTH_CLIENT_SECRET',
  'FINNHUB_API_KEY',
];

/** Lays variables over an environment. Windows holds `Path` and `PATH` for one and the same. */
function layOver(
  env: NodeJS.ProcessEnv,
  variables: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): NodeJS.ProcessEnv {
  if (platform !== 'win32') return { ...env, ...variables };
  const names = new Set(Object.keys(variables).map((name) => name.toUpperCase()));
  const kept = Object.entries(env).filter(([name]) => !names.has(name.toUpperCase()));
  return { ...Object.fromEntries(kept), ...variables };
}

/** The environment of a child: ours without the withheld keys, the wider `PATH`, then `extra`. */
export function buildChildProcessEnv(
  extra: NodeJS.ProcessEnv = {},
  machine: Machine = thisMachine,
): NodeJS.ProcessEnv {
  const ours = Object.entries(machine.env).filter(
    ([name]) => !withheldVariables.includes(name.toUpperCase()),
  );
  const withPath = layOver(
    Object.fromEntries(ours),
    { PATH: buildDesktopPath(machine) },
    machine.platform,
  );
  return layOver(withPath, extra, machine.platform);
}

/** The environment of a Python child: it finds the data, speaks UTF-8 and writes each line at once. */
export function buildPythonEnv(extra: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  return buildChildProcessEnv({
    ...buildCertificateEnv(getPythonCandidates()[0], APP_DATA_ROOT),
    QELT_DATA_ROOT: APP_DATA_ROOT,
    PYTHONIOENCODING: 'utf-8',
    PYTHONUTF8: '1',
    PYTHONUNBUFFERED: '1',
    ...extra,
  });
}

/** Keeps a helper's console window hidden on Windows. */
export function buildBackgroundSpawnOptions<Options extends SpawnOptions>(
  options: Options,
  platform: NodeJS.Platform = process.platform,
): Options {
  return platform === 'win32' ? { ...options, windowsHide: options.windowsHide ?? true } : options;
}
