import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { endProcess, startProcess, whenEnded } from '../../app/platform/child-process';

/**
 * A real keychain in its own session, empty and unlocked. The user's own keychain stays untouched.
 * Pass `env` to the processes that should use it.
 */
export async function startKeychain() {
  const home = await mkdtemp(path.join(tmpdir(), 'nimbrel-keychain-'));
  const script = [
    'echo password | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1',
    'echo "$DBUS_SESSION_BUS_ADDRESS"',
    // Runs until our end of the pipe closes.
    'exec cat',
  ].join('\n');
  const session = startProcess('dbus-run-session', ['--', 'sh', '-c', script], {
    env: { PATH: process.env['PATH'], HOME: home },
    stdio: 'pipe',
  });
  const ended = whenEnded(session);
  const [address] = (await Promise.race([
    once(session.stdout!, 'data'),
    ended.then(() => Promise.reject(new Error('The session of the keychain ended.'))),
  ])) as [Buffer];
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: address.toString().trim() },
    async stop(): Promise<void> {
      endProcess(session);
      await ended;
      await rm(home, { recursive: true, force: true });
    },
  };
}
