import { once } from 'node:events';
import { startProcess } from '../../platform/child-process';
import { buildChildProcessEnv } from '../../python-runtime';

/** A browser started in the foreground keeps running; after this time it has opened the address. */
const REFUSAL_TIMEOUT_MS = 2_000;

const commands: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  // Passed as a variable, so that nothing in the address is interpreted as a command.
  win32: [
    'powershell.exe',
    '-NoProfile',
    '-Command',
    "$ErrorActionPreference = 'Stop'; Start-Process -FilePath $env:NIMBREL_OPEN",
  ],
};

/** Opens an address, file or program like a double click. */
export async function openWithSystem(target: string): Promise<void> {
  const [command, ...args] = commands[process.platform] ?? ['xdg-open'];
  const child = startProcess(command, process.platform === 'win32' ? args : [...args, target], {
    independent: true,
    stdio: 'ignore',
    env: buildChildProcessEnv({ NIMBREL_OPEN: target }),
  });
  const limit = AbortSignal.timeout(REFUSAL_TIMEOUT_MS);
  const [exitCode] = await once(child, 'exit', { signal: limit }).catch((error: unknown) => {
    if (limit.aborted) return [0];
    throw error;
  });
  child.unref();
  if (exitCode !== 0) throw new Error(`The system could not open ${target}.`);
}
