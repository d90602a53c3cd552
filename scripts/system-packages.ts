/** System programs that the tests need. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '../app/platform/find-browser';
import { isPythonMissing } from '../app/python-runtime';
import { isRoot } from './sandbox';

/** Debian packages: a browser, fonts for both languages, a virtual display, a keychain. */
const debianPackages = [
  'python3',
  'chromium',
  'chromium-headless-shell',
  'fonts-dejavu',
  'fonts-noto-core',
  'xvfb',
  'openbox',
  'dbus',
  'gnome-keyring',
];

async function findMissingPackages(): Promise<string[]> {
  const format = '-f=${Package} ${db:Status-Status}\n';
  const { stdout } = spawnSync('dpkg-query', ['-W', format, ...debianPackages], {
    encoding: 'utf8',
  });
  const lines = stdout.split('\n');
  // Another installed browser or Python is fine too.
  const others = [findBrowser() && 'chromium', (await isPythonMissing()) || 'python3'];
  return debianPackages.filter(
    (name) => !lines.includes(`${name} installed`) && !others.includes(name),
  );
}

/** Not every distribution has all of them. */
const isAvailable = (name: string): boolean => spawnSync('apt-cache', ['show', name]).status === 0;

function aptGet(...args: string[]): boolean {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return (
    spawnSync('apt-get', ['-qq', ...args], { stdio: ['ignore', 'ignore', 'inherit'], env })
      .status === 0
  );
}

/** Installs missing packages, or prints how to. Returns false if the tests can't run at all. */
export async function prepareSystem(): Promise<boolean> {
  const missing = existsSync('/usr/bin/dpkg-query') ? await findMissingPackages() : [];
  // The update may fail because of an unrelated package source.
  if (isRoot && missing.length > 0) aptGet('update');
  const available = missing.filter(isAvailable);
  if (available.length > 0) {
    const names = available.join(' ');
    if (isRoot) {
      console.log(`Installing ${names} …`);
      if (aptGet('install', '-y', '--no-install-recommends', ...available)) return true;
    }
    console.log(
      `Missing for the tests. To install: sudo apt-get install --no-install-recommends ${names}`,
    );
  }
  const hasPython = !(await isPythonMissing());
  if (!hasPython) console.error('The tests need Python 3.9 or newer.');
  if (findBrowser()) return hasPython;
  console.error(
    'The tests need Chromium, Chrome or Edge. Install one, or name it in NIMBREL_BROWSER.',
  );
  return false;
}
