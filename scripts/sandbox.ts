/**
 * Chromium's sandbox, without which neither Electron nor a browser starts. It needs user
 * namespaces, which Ubuntu restricts, or a helper program that belongs to root.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

const BROWSER_TIMEOUT_MS = 30_000;

/** Chromium has no sandbox for root, as in containers, and starts without one. */
export const isRoot = process.getuid?.() === 0;

function hasUserNamespaces(): boolean {
  if (process.platform !== 'linux') return true;
  const { error, status } = spawnSync('unshare', ['--user', '--map-root-user', 'true']);
  return error !== undefined || status === 0;
}

/** npm can't give Electron's helper to root, but a user can. */
export function canElectronStart(electron: string): boolean {
  if (isRoot || hasUserNamespaces()) return true;
  const helper = statSync(path.join(path.dirname(electron), 'chrome-sandbox'), {
    throwIfNoEntry: false,
  });
  return helper?.uid === 0 && (helper.mode & 0o4000) !== 0;
}

/** An installed browser may be exempt from the restriction, which only a start can tell. */
export function canBrowserStart(browser: string): boolean {
  if (isRoot || hasUserNamespaces()) return true;
  const profile = mkdtempSync(path.join(tmpdir(), 'nimbrel-browser-'));
  const { status, stderr } = spawnSync(
    browser,
    ['--headless', `--user-data-dir=${profile}`, '--dump-dom', 'about:blank'],
    { encoding: 'utf8', timeout: BROWSER_TIMEOUT_MS },
  );
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  if (status === 0) return true;
  console.log(
    `${browser} can't start here: ${/No usable sandbox[^.]*\./.exec(stderr)?.[0] ?? stderr}`,
  );
  return false;
}
