/*
 * Runs the IB stream and the Yahoo interpreter search against real child processes. Small Node
 * programs in a temporary folder take Python's place, and environment variables lead the code to
 * them. The hooks share the folder and the current stream with the tests, and clean both up after
 * each one.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RealtimeStream } from '../types';
import { createIbRealtimeStream } from './ib-stream';
import { createYahooPythonFinder } from './yahoo-python';

let folder: string;
let stream: RealtimeStream | undefined;
beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => undefined);
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-streams-'));
});
afterEach(() => {
  // Stopped before the folder is removed, because the stream's process runs a program from that
  // folder.
  stream?.stop();
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** Creates an executable that replaces Python. */
function program(name: string, code: string): string {
  const file = path.join(folder, name);
  // The first line names the running Node binary, so the file can be started directly, whatever
  // its name. That also needs the executable permission set below.
  writeFileSync(file, `#!${process.execPath}\n${code}`);
  chmodSync(file, 0o755);
  return file;
}

test('the IB stream emits messages and errors, but no client id notices', async () => {
  vi.stubEnv('QELT_PYTHON_RUNNER', 'no-such-python');
  vi.stubEnv('IB_PORT', '4002');
  vi.stubEnv('IB_REALTIME_CLIENT_ID', '909');
  vi.stubEnv('IB_REALTIME_CLIENT_ID_POOL_SIZE', '3');
  // Reports its own arguments first, then echoes each input line as a message. Index 4 skips Node,
  // the program, '-u' and the script path. The doubled backslash becomes a line break in the
  // child, so the tick and "hello" arrive as two lines. 'Traceback' is delayed so that it follows
  // the parse error, as the order of the errors is checked below.
  const echo = `
    const say = (symbol) => console.log(JSON.stringify({ type: 'subscribed', symbol }));
    say(process.argv.slice(4).join(' '));
    require('readline').createInterface({ input: process.stdin }).on('line', say);
    console.error('Error 326: client id is already in use');
    console.log('{"type":"tick","symbol":"A","last_price":NaN}\\nhello');
    setTimeout(() => console.error('Traceback'), 100);`;
  vi.stubEnv('PYTHON_BIN', program('python', echo));
  const handlers = { onMessage: vi.fn(), onError: vi.fn(), onExit: vi.fn() };
  stream = createIbRealtimeStream(handlers);
  // No start() comes first: subscribing starts the process, and both commands must still reach it
  // in full.
  stream.subscribe('AAPL', '5');
  stream.unsubscribe('AAPL');
  const expectMessages = (...messages: unknown[]) =>
    vi.waitFor(() => {
      for (const message of messages) expect(handlers.onMessage).toHaveBeenCalledWith(message);
    });
  const subscribed = (symbol: string) => ({ type: 'subscribed', symbol });
  const started = (port: number) =>
    expect.stringMatching(
      `^--host 127.0.0.1 --port ${port} --extended_hours --client_id \\d+$`,
    ) as string;
  await expectMessages(
    subscribed(started(4002)),
    subscribed('{"action":"subscribe","symbol":"AAPL","barSize":"5"}'),
    subscribed('{"action":"unsubscribe","symbol":"AAPL"}'),
    { type: 'tick', symbol: 'A', last_price: null },
  );
  const errors = () => handlers.onError.mock.calls.map(([error]) => (error as Error).message);
  // Two errors, although the program also wrote the line about error 326: that one must not be
  // passed on.
  await vi.waitFor(() => expect(errors()).toHaveLength(2));
  expect(errors()).toEqual([
    expect.stringMatching(/^Failed to parse IB stream line: .*hello/),
    'Traceback',
  ]);

  // IB keeps the client id of a closed connection reserved for a while. The account's is 910.
  stream.stop();
  expect(stream.isRunning()).toBe(false);
  await vi.waitFor(() => expect(handlers.onExit).toHaveBeenCalledOnce());
  // The changed port must show up in the next start, which proves that settings are read then and
  // not when the stream is created.
  vi.stubEnv('IB_PORT', '7497');
  stream.start();
  await expectMessages(subscribed(started(7497)));
  const clientIds = JSON.stringify(handlers.onMessage.mock.calls).match(/client_id \d+/g);
  // A pool of 3 from 909 holds 909, 910 and 911. Without the account's 910, the two starts must
  // use the other two ids; sorting makes their order irrelevant.
  expect(clientIds?.toSorted()).toEqual(['client_id 909', 'client_id 911']);
});

test("finds a Python for Yahoo's stream, even if it is installed later", async () => {
  const isReady = path.join(folder, 'ready');
  // Exits with status 0 once the marker file exists. Before that, sys.exit gets a text, which
  // Python prints to stderr before it ends with status 1.
  const script = path.join(folder, 'script.py');
  writeFileSync(script, `import os, sys\nsys.exit(not os.path.exists('${isReady}') and 'too old')`);
  vi.stubEnv('YAHOO_FINANCE_PYTHON', 'no-such-python');
  const silent = program('silent', 'process.exit(3)');
  vi.stubEnv('QELT_PYTHON_RUNNER', silent);
  const find = createYahooPythonFinder(script);
  // Each candidate fails in its own way: one doesn't exist, one ends without output so that its
  // exit code is given, and one prints a reason.
  const refusal =
    /^No Python .* available\. no-such-python: .*ENOENT; .*silent: exit 3; .*: too old/;
  await expect(find()).rejects.toThrow(refusal);
  writeFileSync(isReady, '');
  // The same finder is asked again, so an earlier failure must not be remembered.
  expect(await find()).toMatch(/python/);
  // It isn't probed again.
  rmSync(isReady);
  // With the marker gone, a new probe would fail with 'too old', so this passes only with the
  // remembered answer.
  expect(await find()).toMatch(/python/);
});
