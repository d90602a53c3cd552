/*
 * Fills a folder with old and new files, runs the cleanup, and compares the names that remain.
 */
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeAbandonedFiles, temporaryNameFor } from './temporary-files';

test('removes only old files of interrupted writes', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-abandoned-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // `notes.tmp` lacks the part of eight characters, and `a.backup12.txt` has it but ends
  // differently.
  const kept = ['settings.env', 'notes.tmp', 'a.backup12.txt'];
  const fromPython = 'account.json._x9ab_c1.tmp';
  const files = [...kept, temporaryNameFor('settings.env'), fromPython];
  for (const file of files) {
    writeFileSync(path.join(folder, file), '');
    // Dated 1970, these are all old enough to go, so the kept ones survive by name alone.
    utimesSync(path.join(folder, file), 0, 0);
  }
  const underWay = temporaryNameFor('settings.env');
  // Its name matches, but it was modified just now.
  writeFileSync(path.join(folder, underWay), '');

  await removeAbandonedFiles(folder);
  expect(readdirSync(folder).sort()).toEqual([...kept, underWay].sort());
  await removeAbandonedFiles(path.join(folder, 'missing'));
});
