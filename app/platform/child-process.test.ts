/*
 * Starts real Node processes and checks which of them outlive the app or a stop. Owned ones must
 * go whether the app exits, is killed or calls `endAllProcesses`; independent ones run on until
 * the test ends them.
 */
import { expect, test, vi } from 'vitest';
import { endAllProcesses, startProcess, whenEnded } from './child-process';
import { WAIT_TIMEOUT_MS } from '../../tests/helpers/wait-timeout';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';
import { runToCompletion } from './run-to-completion';

const sleeper = ['-e', 'setTimeout(() => {}, 60000)'];

/** On Windows, the system ends the processes of a killed one. */
const ends = ['process.exit()', 'process.kill(process.pid, "SIGKILL")'];

test.each(ends)('child processes end with the app by %s, independent ones go on', async (end) => {
  const module = JSON.stringify(new URL('child-process.ts', import.meta.url));
  // The app is a process of its own here, since its end would take the test runner along. After
  // SIGKILL no `exit` handler runs, so the cleanup can't depend on one.
  const app = `
    import { startProcess } from ${module};
    const start = (options) =>
      startProcess(process.execPath, ${JSON.stringify(sleeper)}, { stdio: 'ignore', ...options });
    console.log(JSON.stringify([start().pid, start({ independent: true }).pid]));
    ${end};`;
  const { stdout, stderr } = await runToCompletion(
    process.execPath,
    ['--import', 'tsx', '--input-type=module', '-e', app],
    { timeoutMs: WAIT_TIMEOUT_MS },
  );
  expect(stderr).toBe('');
  const [owned, independent] = JSON.parse(stdout) as [number, number];
  await vi.waitFor(() => expect(isProcessAlive(owned)).toBe(false));
  expect(isProcessAlive(independent)).toBe(true);
  process.kill(independent);
});

test('a stop ends all running processes except independent ones', async () => {
  const run = runToCompletion(process.execPath, sleeper, { timeoutMs: WAIT_TIMEOUT_MS });
  const independent = startProcess(process.execPath, sleeper, { independent: true });
  endAllProcesses();
  // SIGTERM without a timeout shows that `endAllProcesses` ended the process, not the time limit
  // of `runToCompletion`.
  expect(await run).toMatchObject({ endedBySignal: 'SIGTERM', timedOut: false });
  expect(isProcessAlive(independent.pid!)).toBe(true);
  independent.kill();
  await whenEnded(independent);
});
