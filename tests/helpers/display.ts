import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { endProcess, startProcess, whenEnded } from '../../app/platform/child-process';

/**
 * A virtual display with a window manager, for tests of real windows. Pass `env` to processes that
 * open them. Only Linux needs it.
 */
export async function startDisplay() {
  if (process.platform !== 'linux') return { env: {}, stop: async () => undefined };
  const screen = startProcess(
    'Xvfb',
    ['-displayfd', '3', '-screen', '0', '1600x1100x24', '-nolisten', 'tcp'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  );
  const ended = whenEnded(screen);
  const [number] = (await Promise.race([
    once(screen.stdio[3] as Readable, 'data'),
    ended.then(() => Promise.reject(new Error('Xvfb ended before it had a screen.'))),
  ])) as [Buffer];
  const env = { DISPLAY: `:${number.toString().trim()}` };
  const manager = startProcess('openbox', [], { env: { ...process.env, ...env }, stdio: 'ignore' });
  const managerEnded = whenEnded(manager);
  return {
    env,
    async stop(): Promise<undefined> {
      endProcess(manager);
      await managerEnded;
      endProcess(screen);
      await ended;
    },
  };
}
