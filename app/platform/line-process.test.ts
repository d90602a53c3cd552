/*
 * Runs small Node scripts as helpers and checks what `startLineProcess` passes to its handlers,
 * and when. `start` returns the process along with its mocked handlers, so each test waits for a
 * call and then inspects the others.
 */
import { expect, test, vi } from 'vitest';
import { startLineProcess } from './line-process';

function start(code: string, command = process.execPath) {
  const handlers = { onLine: vi.fn(), onErrorOutput: vi.fn(), onError: vi.fn(), onExit: vi.fn() };
  return { process: startLineProcess(command, ['-e', code], handlers), ...handlers };
}

test('speaks in lines of JSON, however they are cut on the way', async () => {
  const helper = start(`
    require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const text = JSON.stringify({ received: JSON.parse(line) }) + '\\r\\n\\n{"next":1}\\n{"half":';
      process.stdout.write(text.slice(0, 9));
      setTimeout(() => process.stdout.write(text.slice(9)), 50);
    });`);
  helper.process.send({ action: 'subscribe', note: 'a\nb' });
  await vi.waitFor(() => expect(helper.onLine).toHaveBeenCalledTimes(2));
  expect(helper.onLine.mock.calls).toEqual([
    ['{"received":{"action":"subscribe","note":"a\\nb"}}'],
    ['{"next":1}'],
  ]);
  expect(helper.process.isRunning).toBe(true);

  helper.process.stop();
  await vi.waitFor(() => expect(helper.onExit).toHaveBeenCalledOnce());
  expect(helper.onExit).toHaveBeenCalledWith({ code: null, signal: 'SIGTERM' });
  expect(helper.onError).not.toHaveBeenCalled();
  expect(helper.process.isRunning).toBe(false);
  expect(() => helper.process.send({})).toThrow('takes no more input');
});

test('the last lines of a process come before its exit', async () => {
  const helper = start(`
    console.error('why');
    for (let n = 0; n < 20000; n++) console.log(n);
    process.exitCode = 7;`);
  await vi.waitFor(() => expect(helper.onExit).toHaveBeenCalledOnce());
  expect(helper.onExit).toHaveBeenCalledWith({ code: 7, signal: null });
  expect(helper.onLine).toHaveBeenCalledTimes(20_000);
  expect(helper.onErrorOutput).toHaveBeenCalledWith('why\n');
});

test('a line that can not be handled is an error, and the next one follows', async () => {
  const helper = start(`console.log('bad'); console.log('good')`);
  // Only the first line goes through `JSON.parse`, which throws on `bad`; the second meets the
  // plain mock.
  helper.onLine.mockImplementationOnce((line: string) => JSON.parse(line) as unknown);
  await vi.waitFor(() => expect(helper.onExit).toHaveBeenCalledOnce());
  expect(helper.onError).toHaveBeenCalledExactlyOnceWith(expect.any(SyntaxError));
  expect(helper.onLine).toHaveBeenLastCalledWith('good');
});

test('a missing command shows at once, and its reason follows', async () => {
  const helper = start('', 'no-such-command');
  // A failed start leaves the child without a process id, which is known at once, while the
  // `ENOENT` error arrives later as an event.
  expect(helper.process.isRunning).toBe(false);
  expect(() => helper.process.send({})).toThrow('no-such-command takes no more input');
  await vi.waitFor(() => expect(helper.onError).toHaveBeenCalledOnce());
  expect(helper.onError.mock.calls[0]![0]).toMatchObject({ code: 'ENOENT' });
  expect(helper.onExit).not.toHaveBeenCalled();
});
