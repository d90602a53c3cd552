/*
 * Runs real Node processes through `runToCompletion` and checks what it returns or rejects with
 * when they finish, fail, hang, are aborted or leave children behind. The code of a process is
 * passed as text, and a 60-second timer keeps it alive where something else has to end it. Helper
 * processes print their id, so that a test can look afterwards whether they still run.
 */
import { expect, test, vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../tests/helpers/wait-timeout';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';
import { createManualTimeout, MANUAL_TIMEOUT_MS } from '../../tests/helpers/manual-timeout';
import { endAllProcesses } from './child-process';
import { runToCompletion, type RunOptions } from './run-to-completion';

/** Runs JavaScript in a new process. */
const run = (code: string, options: Partial<RunOptions> = {}) =>
  runToCompletion(process.execPath, ['-e', code], { timeoutMs: WAIT_TIMEOUT_MS, ...options });

/** Starts a process that runs for a minute with our pipes, and prints its id. */
const startHelper = (options = '') => `
  const code = 'process.on("SIGTERM", () => {}); setTimeout(() => {}, 60000)';
  const helper = require('child_process').spawn(process.execPath, ['-e', code], {
    stdio: 'inherit', ${options}
  });
  console.log(helper.pid);`;

test('passes input and arguments, and returns output and exit code', async () => {
  const code = `
    process.stdin.pipe(process.stdout);
    console.error(process.argv[1], process.env.COLOUR);
    process.exitCode = 3;`;
  // With `-e` there is no script path, so this text is `process.argv[1]`. Its quotes and `$HOME`
  // must come back unchanged, as no shell may interpret them.
  const args = ['-e', code, 'a "b" $HOME'];
  const options = { timeoutMs: WAIT_TIMEOUT_MS, input: 'שלום', env: { COLOUR: 'red' } };
  expect(await runToCompletion(process.execPath, args, options)).toEqual({
    exitCode: 3,
    endedBySignal: null,
    timedOut: false,
    stdout: 'שלום',
    stderr: 'a "b" $HOME red\n',
  });
});

test('decodes a character that arrives in two chunks', async () => {
  const pieces: string[] = [];
  // The euro sign is the three bytes e2 82 ac. The first write ends after two of them, which the
  // decoder holds back until the third arrives, so the callback sees "1" and then the whole sign.
  const code = `
    process.stdout.write(Buffer.from([0x31, 0xe2, 0x82]));
    setTimeout(() => process.stdout.write(Buffer.from([0xac])), 100);`;
  const { stdout } = await run(code, { onOutput: (text) => pieces.push(text) });
  expect(stdout).toBe('1€');
  expect(pieces).toEqual(['1', '€']);
});

test('truncates the output at its limit', async () => {
  const code = `process.stdout.write('x'.repeat(1e6)); console.error('why')`;
  // The limit counts for each stream separately: a million characters on stdout are cut to 1000,
  // while the short stderr stays whole.
  const result = await run(code, { maxOutput: 1000 });
  expect(result).toMatchObject({ stdout: 'x'.repeat(1000), stderr: 'why\n' });
});

test('rejects with the error code if the command can’t be started', async () => {
  const start = runToCompletion('no-such-command', [], { timeoutMs: 1000, input: 'x' });
  await expect(start).rejects.toMatchObject({ code: 'ENOENT' });
});

test('a process that exits before reading its input is judged by its exit code', async () => {
  // Five million characters are more than a pipe holds, so the write is still under way when the
  // process exits. The broken pipe must not reject the run.
  const result = await run('process.exit(4)', { input: 'x'.repeat(5_000_000) });
  expect(result.exitCode).toBe(4);
});

test('a timeout kills a process and its child, even if both ignore SIGTERM', async () => {
  const code = `process.on('SIGTERM', () => {}); ${startHelper()} setTimeout(() => {}, 60000);`;
  const timeout = createManualTimeout();
  const onOutput = vi.fn();
  const running = run(code, { timeoutMs: MANUAL_TIMEOUT_MS, onOutput });
  // The timeout may expire only after the helper's id was printed; earlier there might be no child
  // to kill, and no id to check.
  await timeout.expireWhen(() => expect(onOutput).toHaveBeenCalled());
  const result = await running;
  expect(result).toMatchObject({ timedOut: true, exitCode: null, endedBySignal: 'SIGKILL' });
  await vi.waitFor(() => expect(isProcessAlive(Number(result.stdout))).toBe(false));
});

test('reports that a process was ended by us, although it exits with a code of its own', async () => {
  // The handler is set before the output that triggers the signal. As the process then exits by
  // itself, Node reports code 1 and no signal, and `endedBySignal` comes from our own record of
  // having ended it.
  const code = `process.on('SIGTERM', () => process.exit(1)); setTimeout(() => {}, 60000); console.log()`;
  const result = await run(code, { onOutput: endAllProcesses });
  expect(result).toMatchObject({ exitCode: 1, endedBySignal: 'SIGTERM', timedOut: false });
});

test('a timeout of many weeks doesn’t fire immediately', async () => {
  // 2 ** 40 ms is some 35 years, more than a Node timer can hold, which would fire after 1 ms. The
  // run caps it at 2 ** 31 - 1 ms, about 25 days.
  expect((await run('', { timeoutMs: 2 ** 40 })).timedOut).toBe(false);
});

test('an abort kills the process and rejects with its reason', async () => {
  const controller = new AbortController();
  const reason = new Error('The page was closed.');
  let pid = 0;
  const running = run('console.log(process.pid); setTimeout(() => {}, 60000)', {
    signal: controller.signal,
    onOutput: (text) => {
      pid = Number(text);
      controller.abort(reason);
    },
  });
  await expect(running).rejects.toBe(reason);
  expect(isProcessAlive(pid)).toBe(false);

  const onOutput = vi.fn();
  // The signal is already aborted here, so the run rejects before it starts a process.
  await expect(run('console.log(1)', { signal: controller.signal, onOutput })).rejects.toBe(reason);
  expect(onOutput).not.toHaveBeenCalled();
});

test('an error in an output callback kills the process and rejects', async () => {
  const running = run('console.log(1); setTimeout(() => {}, 60000)', {
    // The text becomes `{1`, which isn't JSON, so the callback throws a SyntaxError.
    onOutput: (text) => void JSON.parse(`{${text}`),
  });
  await expect(running).rejects.toThrow(SyntaxError);
});

test('leftover children of a finished process are killed, and don’t delay the result', async () => {
  // `unref` lets the parent exit while its helper still holds the inherited pipes. Waiting for
  // those to close would take a minute.
  const { stdout, exitCode } = await run(`${startHelper()} helper.unref();`);
  expect(exitCode).toBe(0);
  await vi.waitFor(() => expect(isProcessAlive(Number(stdout))).toBe(false));
});

test('a detached service that holds our pipes doesn’t delay the result', async () => {
  // Detached, the helper leads a process group of its own and outlives the run, so the test has to
  // kill it.
  const { stdout, exitCode } = await run(`${startHelper('detached: true')} helper.unref();`);
  expect(exitCode).toBe(0);
  expect(isProcessAlive(Number(stdout))).toBe(true);
  process.kill(Number(stdout), 'SIGKILL');
});
