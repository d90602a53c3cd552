/*
 * Checks the screenshot store with real files in the test data folder. The clock is passed in, so
 * expiry needs no waiting.
 */
import { existsSync, mkdirSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createImportImageStore } from './import-images';
import { dataRoot } from '../../../tests/helpers/own-data-root';

afterEach(() => vi.restoreAllMocks());

const bytes = Buffer.from('ffd8ffe0', 'hex');
/**
 * The mask leaves only the permission bits.
 */
const modeOf = (file: string) => statSync(file).mode & 0o777;

test('stores screenshots privately, and deletes them after 30 minutes', () => {
  const folder = path.join(dataRoot, 'open');
  // Created with wider permissions, to show that saving tightens an existing folder.
  mkdirSync(folder, { mode: 0o755 });
  let minutes = 0;
  const images = createImportImageStore({ folder, now: () => minutes * 60_000 });
  const id = images.save(bytes);
  minutes = 29;
  const file = images.resolve(` ${id} `)!;
  expect(file).toBe(path.join(folder, `${id}.jpg`));
  expect([modeOf(folder), modeOf(file)]).toEqual([0o700, 0o600]);
  // No timer deletes the file. The next call to `resolve` or `save` does.
  minutes = 31;
  expect(images.resolve(id)).toBeNull();
  expect(existsSync(file)).toBe(false);
});

test('rejects a file without an image signature', () => {
  // The type is checked before the folder is created.
  const images = createImportImageStore({ folder: path.join(dataRoot, 'none') });
  expect(() => images.save(Buffer.from('%PDF-1.7 report'))).toThrow('Unsupported image type.');
});

test('refuses to write through a symlink or to the folder of another user', () => {
  const [target, link] = [path.join(dataRoot, 'target'), path.join(dataRoot, 'link')];
  mkdirSync(target);
  symlinkSync(target, link);
  const saveIn = (folder: string) => () => createImportImageStore({ folder }).save(bytes);
  expect(saveIn(link)).toThrow('is a link or belongs to another user');
  // Makes the folder's owner differ from the current user without needing a second account.
  vi.spyOn(process as { getuid: () => number }, 'getuid').mockReturnValue(statSync(target).uid + 1);
  expect(saveIn(target)).toThrow('is a link or belongs to another user');
  // Neither refused attempt may leave a file behind.
  expect(readdirSync(target)).toEqual([]);
});
