/*
 * Checks how prompt files are located, read and filled in, using real files in a temporary folder
 * that is removed at the end. Console warnings are captured and cleared after each test, so each
 * test sees only its own.
 */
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

test('reads the file on each call, and falls back if it is missing, empty or unreadable', () => {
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
  // A folder in place of the file makes the read itself fail, which is a different path from a
  // missing file.
  mkdirSync(file);
  expect(read()).toBe('fallback');
  // Five reads, three warnings: the two successful reads add none. The first argument of each call
  // is skipped.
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
])('resolves the setting %s to %s', (setting, expected) => {
  expect(resolvePromptFile(setting, 'a.md')).toBe(expected);
});

test('inserts each value literally at all of its placeholders, or appends it', () => {
  const values = [
    ['{{SYMBOL}}', "$& $' {{TEXT}}"],
    ['{{TEXT}}', 'why'],
    ['{{CONTEXT}}', '{}'],
  ] as const;
  // `$&` would be expanded if the value were passed as a replacement string. Pairs are applied in
  // turn, so the {{TEXT}} brought in by the first value becomes "why" too. {{CONTEXT}} isn't in
  // the template and is appended after trimming.
  expect(renderPrompt('{{SYMBOL}}, {{SYMBOL}}\n', values)).toBe(
    "$& $' why, $& $' why\n\n{{CONTEXT}}:\n{}",
  );
});
