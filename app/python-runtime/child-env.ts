/** The environment of child processes. */
import type { SpawnOptions } from 'node:child_process';
import { SECRET_SETTING_KEYS } from '../app-settings';
import { buildDesktopPath, thisMachine, type Machine } from '../platform/search-path';
import { buildCertificateEnv } from './certificates';
import { APP_DATA_ROOT, APP_FILES_ROOT, APP_ROOT, resolveRuntimeDataPath } from './folders';

/**
 * Keys that a child gets only if its caller asks for them: agent tools can read their environment
 * and run without approval.
 */
const withheldVariables = [
  ...SECRET_SETTING_KEYS,
  'ALPACA_MARKET_DATA_API_SECRET_KEY',
  'ALPACA_DATA_API_SECRET_KEY',
  'NIMBREL_GOOGLE_OAUTH_CLIENT_SECRET',
  'GOOGLE_OAUTH_CLIENT_SECRET',
  'FINNHUB_API_KEY',
  'FIREBASE_SERVICE_ACCOUNT_JSON',
  // Where the local sign-in issues tokens.
  'NIMBREL_LOCAL_CLOUD',
  'FIREBASE_TOKEN_KEYS_URL',
];

/**
 * Keeps Python from writing bytecode beside the scripts: a package is signed and may be read-only.
 */
const bytecodeCacheEnv =
  APP_FILES_ROOT === APP_ROOT
    ? {}
    : { PYTHONPYCACHEPREFIX: resolveRuntimeDataPath('python_cache') };

/** Merges variables into an environment. On Windows, `Path` and `PATH` are the same variable. */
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

/** Keeps requests to this computer's own servers, which may carry keys, away from a proxy. */
export function buildProxyBypass(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Python ignores the system's own proxy settings as soon as one of these variables is set.
  const isProxied = Object.keys(env).some((name) => /^(https?|all)_proxy$/i.test(name));
  if (!isProxied) return {};
  const others = env['no_proxy'] ?? env['NO_PROXY'];
  // A `*` means all hosts only while it stands alone.
  const list =
    others?.trim() === '*'
      ? '*'
      : [...(others ? [others] : []), 'localhost', '127.0.0.1', '::1'].join(',');
  return { no_proxy: list, NO_PROXY: list };
}

/**
 * A child's environment: ours without the withheld keys, with the extended `PATH`, then `extra`.
 */
export function buildChildProcessEnv(
  extra: NodeJS.ProcessEnv = {},
  machine: Machine = thisMachine,
): NodeJS.ProcessEnv {
  const ours = Object.entries(machine.env).filter(
    ([name]) => !withheldVariables.includes(name.toUpperCase()),
  );
  const withPath = layOver(
    Object.fromEntries(ours),
    { PATH: buildDesktopPath(machine), ...buildProxyBypass(machine.env), ...bytecodeCacheEnv },
    machine.platform,
  );
  return layOver(withPath, extra, machine.platform);
}

/** The environment of a Python child, with the data folder, UTF-8 and unbuffered output. */
export function buildPythonEnv(
  interpreter: string,
  extra: NodeJS.ProcessEnv = {},
): NodeJS.ProcessEnv {
  return buildChildProcessEnv({
    ...buildCertificateEnv(interpreter, APP_DATA_ROOT),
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
