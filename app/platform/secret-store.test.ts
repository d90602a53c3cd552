/*
 * Puts a memory store and the system's keychain through the same calls and expects the same
 * answers. The keychain part runs in Node processes of their own, each within a new D-Bus session,
 * while a temporary home folder carries the secrets from one session to the next. One session
 * leaves the keyring locked, to see how a refusal is reported.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../tests/helpers/wait-timeout';
import { testWithKeychain } from '../../tests/helpers/test-tools';
import { createMemorySecretStore } from '../../tests/helpers/memory-secret-store';
import { runToCompletion } from './run-to-completion';
import type { SecretStore } from './secret-store';

/**
 * Returns what `KEY` holds before it is set, after each set and after its removal, then `OTHER`,
 * which must be unaffected. The keychain test sends this function's source to another process, so
 * it may use nothing but its parameter.
 */
function useStore(store: SecretStore): (string | null)[] {
  const seen = [store.get('KEY')];
  store.set('KEY', 'סוד "1"\n');
  store.set('OTHER', 'other');
  seen.push(store.get('KEY'));
  store.set('KEY', 'second');
  seen.push(store.get('KEY'));
  store.delete('KEY');
  // The second removal finds nothing and must not throw.
  store.delete('KEY');
  return [...seen, store.get('KEY'), store.get('OTHER')];
}
const expected = [null, 'סוד "1"\n', 'second', null, 'other'];

test('the memory store keeps, replaces and deletes secrets', () => {
  expect(useStore(createMemorySecretStore())).toEqual(expected);
  expect(createMemorySecretStore({ KEY: 'held' }).get('KEY')).toBe('held');
});

// In a keychain session of its own, so that the user's keychain stays untouched.
testWithKeychain('the keychain stores secrets, and a rejection is an error', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'nimbrel-keychain-'));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  const module = JSON.stringify(path.join(import.meta.dirname, 'secret-store.ts'));
  const begin = `
    import { createKeychainSecretStore } from ${module};
    const store = createKeychainSecretStore('nimbrel-test');`;

  async function runInSession(startKeyring: string, code: string): Promise<string> {
    // The shell starts the keyring, then becomes Node. The `sh` after the script fills `$0`, so
    // `"$@"` is exactly the Node command. The keyring's own output is dropped, as stdout must hold
    // only the result.
    const script = `${startKeyring} >/dev/null 2>&1; exec "$@"`;
    const node = [process.execPath, '--import', 'tsx', '--input-type=module', '-e', begin + code];
    const { stdout, stderr } = await runToCompletion(
      'dbus-run-session',
      ['--', 'sh', '-c', script, 'sh', ...node],
      { timeoutMs: WAIT_TIMEOUT_MS, env: { PATH: process.env['PATH'], HOME: home } },
    );
    // The second argument is the message of a failed check, so it shows why nothing was printed.
    expect(stdout, stderr).not.toBe('');
    return stdout;
  }

  const unlocked = 'echo password | gnome-keyring-daemon --unlock --components=secrets';
  const seen = await runInSession(
    unlocked,
    `console.log(JSON.stringify((${useStore.toString()})(store)));`,
  );
  expect(JSON.parse(seen)).toEqual(expected);

  const tryEach = `
    for (const use of [() => store.get('OTHER'), () => store.set('OTHER', 'x'), () => store.delete('OTHER')]) {
      try { console.log('done', use()); } catch (error) { console.log(error.code, error.message); }
    }`;
  // Without a password the keyring from the first session stays locked, so all three operations
  // are refused.
  const locked = 'gnome-keyring-daemon --start --components=secrets';
  expect((await runInSession(locked, tryEach)).trim().split('\n')).toEqual([
    expect.stringMatching(/^SECRET_STORE_UNAVAILABLE .* could not read OTHER\. /),
    expect.stringMatching(/^SECRET_STORE_UNAVAILABLE .* could not keep OTHER\. /),
    expect.stringMatching(/^SECRET_STORE_UNAVAILABLE .* could not remove OTHER\. /),
  ]);
  // Unlocked again, the keyring still has the first value: the refused set and delete changed
  // nothing.
  expect(await runInSession(unlocked, `console.log(store.get('OTHER'));`)).toBe('other\n');
});
