/*
 * Takes a list through a spell in which its file can't be read. Each `open()` starts with nothing
 * in memory, so what a new list returns must come from the disk.
 */
import { mkdirSync, mkdtempSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { createLogger } from './logger';
import { createStoredList } from './stored-list';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-list-'));
afterAll(() => rmSync(folder, { recursive: true }));
const file = path.join(folder, 'list.json');
const open = () =>
  createStoredList<string>({ file, keyOf: (item) => item, logger: createLogger('Test') });

test('a file that can’t be read for a moment is neither forgotten nor overwritten', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  open().change((items) => [...items, 'stored']);

  // Reading a folder fails even for root, as reading a locked file does on Windows.
  renameSync(file, `${file}.aside`);
  mkdirSync(file);
  const list = open();
  // Loading fails again, so this change stays in memory and `change` returns before the write.
  list.change((items) => [...items, 'stored', 'added']);
  expect(list.get()).toEqual(['stored', 'added']);
  rmdirSync(file);
  renameSync(`${file}.aside`, file);
  // This `get` loads at last and merges by key: `stored` is in memory and in the file, but appears
  // once.
  expect(list.get()).toEqual(['stored', 'added']);
  list.change((items) => [...items, 'last']);
  expect(open().get()).toEqual(['stored', 'added', 'last']);

  // Cut-off JSON can be read but not parsed, so it counts as loaded and empty.
  writeFileSync(file, '["cut');
  expect(open().get()).toEqual([]);
});
