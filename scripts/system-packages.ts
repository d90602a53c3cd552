/** System programs that the tests need. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '../app/platform/find-browser';
import { isPythonMissing } from '../app/python-runtime';

/** Debian packages: a browser, fonts for both languages, a virtual display, a keychain. */
const debianPackages = [
  'python3',
  'chromium',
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
  if (missing.length > 0) {
    const names = missing.join(' ');
    if (process.getuid?.() === 0) {
      console.log(`Installing ${names} …`);
      // The update may fail because of an unrelated package source.
      aptGet('update');
      if (aptGet('install', '-y', '--no-install-recommends', ...missing)) return true;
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
