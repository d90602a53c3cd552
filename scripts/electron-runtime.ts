import { existsSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { readTextFileSync, replaceFileSync } from '../app/platform/files';
import { runToCompletion } from '../app/platform/run-to-completion';

export const electronFolder = path.dirname(
  createRequire(import.meta.url).resolve('electron/package.json'),
);
/** Long enough to download 120 MB over a slow connection. */
const FETCH_TIMEOUT_MS = 10 * 60_000;
const RETRY_AFTER_MS = 24 * 3_600_000;

/** Path of the installed Electron runtime, or null: the package is installed without it. */
export function findElectron(): string | null {
  const name = readTextFileSync(path.join(electronFolder, 'path.txt'));
  const file = name && path.join(electronFolder, 'dist', name);
  return file && existsSync(file) ? file : null;
}

/** Downloads the runtime with the package's own installer. Rejects with its error output. */
export async function fetchElectron(): Promise<string> {
  const installer = path.join(electronFolder, 'install.js');
  const { exitCode, stderr } = await runToCompletion(process.execPath, [installer], {
    timeoutMs: FETCH_TIMEOUT_MS,
  });
  const file = findElectron();
  if (file) return file;
  const reason = /^\w*Error: .*/m.exec(stderr)?.[0] ?? `its installer ended with ${exitCode}`;
  throw new Error(`Electron's runtime can't be fetched: ${reason}`);
}

/**
 * Path of the runtime, downloaded if missing; null if that fails. A failure is remembered for a
 * day, so that a computer without internet doesn't wait at each start.
 */
export async function getElectron(runFolder: string): Promise<string | null> {
  const installed = findElectron();
  if (installed) return installed;
  const failure = path.join(runFolder, 'electron-fetch-failed');
  if (existsSync(failure) && Date.now() - statSync(failure).mtimeMs < RETRY_AFTER_MS) return null;
  console.log("Fetching Electron's runtime, once for all starts …");
  try {
    return await fetchElectron();
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    console.log(reason);
    replaceFileSync(failure, `${reason}\n`);
    return null;
  }
}
