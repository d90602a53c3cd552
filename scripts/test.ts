/** All checks, in the order in which they fail fastest. Arguments are handed to Vitest. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { findBrowser } from '../app/platform/find-browser';

const root = path.resolve(import.meta.dirname, '..');

function run(title: string, command: string, args: string[]): void {
  const startedAt = Date.now();
  console.log(`\n— ${title}`);
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (error) console.error(error.message);
  if (status !== 0) {
    console.error(`${title}: failed.`);
    process.exit(status ?? 1);
  }
  console.log(`  ${((Date.now() - startedAt) / 1000).toFixed(1)} s`);
}

// Where it may, it installs the browser that it needs.
if (!findBrowser() && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
  run('Package lists', 'apt-get', ['update', '-qq']);
  run('Chromium', 'apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium']);
}
if (!findBrowser()) {
  console.error(
    'The tests need Chromium, Chrome or Edge. Install one (Debian: apt-get install chromium), or name it in NIMBREL_BROWSER.',
  );
  process.exit(1);
}

run('Types', 'npm', ['run', '--silent', 'types']);
run('Lint', 'npm', ['run', '--silent', 'lint']);
run('Build', 'npm', ['run', '--silent', 'build']);
run('Python helpers', 'python3', ['-m', 'unittest', 'discover', '-s', 'tests/python', '-t', '.']);
run('Tests', 'npx', ['vitest', 'run', ...process.argv.slice(2)]);
