import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { readPromptTemplate, renderPrompt, resolvePromptFile } from './prompt-templates';
import { APP_FILES_ROOT } from '../python-runtime';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-prompts-'));
const warn = vi.spyOn(console, 'warn').mockReturnValue();
afterEach(() => warn.mockClear());
afterAll(() => rmSync(folder, { recursive: true }));

test('a prompt file is read anew for each request; without one the fallback serves', () => {
  const file = path.join(folder, 'prompt.md');
  const read = () => readPromptTemplate(file, 'fallback');
  expect(read()).toBe('fallback');
  writeFileSync(file, ' \n\n');
  expect(read()).toBe('fallback');
  writeFileSync(file, '\nFirst\n');
  expect(read()).toBe('First');
  writeFileSync(file, 'Second שלום');
  expect(read()).toBe('Second שלום');
  rmSync(file);
  mkdirSync(file);
  expect(read()).toBe('fallback');
  expect(warn.mock.calls.map(([, message]) => String(message))).toEqual([
    `Prompt file not found at ${file}. Using fallback prompt.`,
    `Prompt file is empty at ${file}. Using fallback prompt.`,
    'Failed to read prompt file. Using fallback prompt.',
  ]);
});

test.each([
  [undefined, path.join(APP_FILES_ROOT, 'prompts', 'a.md')],
  ['mine/b.md', path.join(APP_FILES_ROOT, 'mine', 'b.md')],
  [path.join(folder, 'c.md'), path.join(folder, 'c.md')],
])('the setting %s means %s', (setting, expected) => {
  expect(resolvePromptFile(setting, 'a.md')).toBe(expected);
});

test('every value gets into the prompt as it is, in all of its places or at the end', () => {
  const values = [
    ['{{SYMBOL}}', "$& $' {{TEXT}}"],
    ['{{TEXT}}', 'why'],
    ['{{CONTEXT}}', '{}'],
  ] as const;
  expect(renderPrompt('{{SYMBOL}}, {{SYMBOL}}\n', values)).toBe(
    "$& $' why, $& $' why\n\n{{CONTEXT}}:\n{}",
  );
});
