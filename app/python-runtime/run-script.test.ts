import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { runPythonScript, type PythonScriptOptions } from './run-script';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-script-'));
afterAll(() => rmSync(folder, { recursive: true }));

function run(code: string, interpreters: string[], more: Partial<PythonScriptOptions> = {}) {
  const script = path.join(folder, 'helper.py');
  writeFileSync(script, code);
  const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const options = { logger, ...more, getInterpreters: () => interpreters };
  return { logger, answer: runPythonScript(script, ['--root', 'a b'], options) };
}

test('returns the last line of the first interpreter that runs the script', async () => {
  const code = `
import json, sys
print("a note")
print(json.dumps({"success": True, "input": json.load(sys.stdin), "arguments": sys.argv[1:]}))
print()`;
  const { answer, logger } = run(code, ['/no/python', 'python3', '/never/tried'], {
    input: { price: 0.1 },
  });
  expect(await answer).toEqual({
    success: true,
    input: { price: 0.1 },
    arguments: ['--root', 'a b'],
  });
  expect(logger.warn.mock.calls).toEqual([
    ['/no/python failed:', expect.stringContaining('ENOENT')],
  ]);
});

test.each([
  [`print('{"success": false, "error": "The disk is full."}')`, 'The disk is full.'],
  [`import sys; print('{"success": false, "error": "Locked."}'); sys.exit("a warning")`, 'Locked.'],
  [`print('{"success": false}')`, 'helper.py reported failure.'],
  [`raise SystemExit("No such command")`, 'No such command'],
  [`raise SystemExit(3)`, 'helper.py exited with code 3'],
  [`import os; os.kill(os.getpid(), 9)`, 'helper.py was ended by SIGKILL'],
  // An empty message isn't the same as a missing one.
  [`pass`, 'helper.py gave no answer.'],
  [`print('{"success": tr')`, 'JSON'],
])('%s is a failure with the message of the script', async (code, reason) => {
  await expect(run(code, ['python3', '/no/python']).answer).rejects.toThrow(reason);
});

test('tries the next interpreter only if the script returned nothing', async () => {
  const runs = path.join(folder, 'runs');
  const count = `open(${JSON.stringify(runs)}, "a").write("1")\n`;
  const answered = run(`${count}print('{"success": false, "error": "Full."}')`, [
    'python3',
    'python3',
  ]);
  await expect(answered.answer).rejects.toThrow('Full.');
  expect(readFileSync(runs, 'utf8')).toBe('1');
  const stopped = run(`${count}import os; os.kill(os.getpid(), 15)`, ['python3', 'python3']);
  await expect(stopped.answer).rejects.toThrow('was ended by SIGTERM');
  expect(readFileSync(runs, 'utf8')).toBe('11');
  await expect(run(`${count}print('{')`, ['python3', 'python3']).answer).rejects.toThrow('JSON');
  expect(readFileSync(runs, 'utf8')).toBe('1111');
});

test('reports a missing script before trying any interpreter', async () => {
  const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const missing = runPythonScript(path.join(folder, 'none.py'), [], { logger });
  await expect(missing).rejects.toThrow('none.py not found.');
  expect(logger.warn).not.toHaveBeenCalled();
});

test('passes on only the log lines of the interpreter that succeeded', async () => {
  const script = path.join(folder, 'lines.py');
  writeFileSync(script, `print(1)\nprint(2)\nprint('{"success": true}')`);
  const fails = path.join(folder, 'fails');
  writeFileSync(fails, '#!/bin/sh\necho 1\necho 2\nexit 1', { mode: 0o700 });
  let lines: string[] = [];
  await runPythonScript(script, [], {
    logger: { info: vi.fn(), warn: vi.fn(), error: vi.fn() },
    getInterpreters: () => [fails, 'python3'],
    startReading() {
      lines = [];
      return (line) => lines.push(line);
    },
  });
  expect(lines).toEqual(['1', '2']);
});

test.each([
  ['pass', 'nothing'],
  ['print("no JSON")', 'unreadable'],
  ['raise SystemExit(3)', 'status 3'],
  ['print(\'{"success": false}\')', 'refused'],
])('%s fails with the caller’s message', async (code, expected) => {
  const failureTexts = {
    noAnswer: 'nothing',
    invalidAnswer: 'unreadable',
    exited: (exitCode: number | null) => `status ${exitCode}`,
    unsuccessful: 'refused',
  };
  await expect(run(code, ['python3'], { failureTexts }).answer).rejects.toThrow(expected);
});
