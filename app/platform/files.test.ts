/*
 * Runs the functions of `./files` against real files in one fresh temporary folder, which is
 * removed after the last test. The tests use different file names, so none depends on what another
 * leaves behind. Results are mostly checked with plain `node:fs` calls, so an error in the tested
 * readers can't hide one in the writers. Changes that must queue are started without awaiting them
 * one by one.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import {
  appendLine,
  DamagedFileError,
  isDiskFull,
  readJsonFile,
  readLinesFromEnd,
  readTextFile,
  readTextFileSync,
  replaceFile,
  replaceFileSync,
  updateFile,
  writeJsonFile,
} from './files';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-files-'));
afterAll(() => rmSync(folder, { recursive: true }));
const inFolder = (name: string) => path.join(folder, name);

/**
 * Lets one set of tests cover both variants: awaiting the sync one's undefined result does no
 * harm.
 */
type Replace = (...change: Parameters<typeof replaceFile>) => void | Promise<void>;

describe.each<[string, Replace]>([
  ['replaceFile', replaceFile],
  ['replaceFileSync', replaceFileSync],
])('%s', (name, replace) => {
  test('replaces the file and creates its folder, with the requested permissions', async () => {
    const file = inFolder(`${name}/new/settings.env`);
    // The first text is longer, so writing over it in place without truncating would leave its
    // tail behind `second`.
    await replace(file, 'first and longer');
    await replace(file, 'second', { mode: 0o600 });
    expect(readFileSync(file, 'utf8')).toBe('second');
    if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(readdirSync(path.dirname(file))).toEqual(['settings.env']);
  });

  test('a failed write leaves no temporary file', async () => {
    const file = inFolder(`${name}/taken`);
    // Writing a file inside `taken` makes `taken` a folder, so the later rename of a temporary
    // file onto it fails after that file was written.
    await replace(path.join(file, 'inside'), '');
    // The async wrapper turns what `replaceFileSync` throws into a rejection, so that one
    // assertion fits both.
    await expect((async () => replace(file, 'x'))()).rejects.toThrow();
    expect(readdirSync(path.dirname(file)).filter((entry) => entry.endsWith('.tmp'))).toEqual([]);
  });
});

test('distinguishes a missing file from a damaged or unreadable one', async () => {
  const missing = inFolder('missing.json');
  expect(readTextFileSync(missing)).toBeNull();
  expect(await readTextFile(missing)).toBeNull();
  // Undefined rather than null, because null is also what a file containing `null` parses to.
  expect(await readJsonFile(missing)).toBeUndefined();

  const damaged = inFolder('damaged.json');
  writeFileSync(damaged, '{"half":');
  await expect(readJsonFile(damaged)).rejects.toThrow(DamagedFileError);
  await expect(readJsonFile(damaged)).rejects.toThrow(`${damaged} is damaged: `);
  expect(readFileSync(damaged, 'utf8')).toBe('{"half":');

  // Reading a folder fails with a code other than `ENOENT`, which must not pass for a missing
  // file.
  await expect(readTextFile(folder)).rejects.toMatchObject({ code: 'EISDIR' });
  expect(() => readTextFileSync(folder)).toThrow(/EISDIR/);
});

test('says in plain words that the disk is full', async () => {
  const full = Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  // The error comes from the callback, not from a write: the queue rewords whatever fails within a
  // change.
  const change = updateFile(inFolder('full'), () => Promise.reject(full));
  await expect(change).rejects.toThrow('The disk is full');
  await expect(change).rejects.toSatisfy(isDiskFull);
});

test('serializes all changes to a file', async () => {
  const file = inFolder('counter.json');
  // `Number(null)` is 0, so the first change to the missing file writes 1. The returned count is
  // the one computed in that change's own turn.
  const countIn = async (name: string) => {
    let count = 0;
    await updateFile(name, (text) => String((count = Number(text) + 1)));
    return { count };
  };
  // Absolute and relative spellings alternate. The queue's key is the resolved path, so both wait
  // in the same queue; with two queues, changes could read the same number and one would be lost.
  const changes = Array.from({ length: 40 }, (_, index) =>
    countIn(index % 2 ? file : path.relative(process.cwd(), file)),
  );
  // Queued between change 40 and the last one. It writes nothing and must not block what follows,
  // hence 41 at the end.
  const failed = updateFile(file, () => Promise.reject(new Error('no')));
  const last = countIn(file);
  await expect(failed).rejects.toThrow('no');
  expect((await Promise.all(changes)).map(({ count }) => count)).toEqual(
    Array.from({ length: 40 }, (_, index) => index + 1),
  );
  expect(await last).toEqual({ count: 41 });
  expect(readFileSync(file, 'utf8')).toBe('41');
  await writeJsonFile(file, { count: 41 });
  expect(readFileSync(file, 'utf8')).toBe('{\n  "count": 41\n}\n');

  // A megabyte takes longest to write, so it could finish last if the three changes ran side by
  // side. The order of the calls has to decide.
  const written = writeJsonFile(file, ['x'.repeat(1_000_000)]);
  const appended = updateFile(file, (text) => `${text?.length}`);
  const replaced = replaceFile(file, 'last');
  await Promise.all([written, appended, replaced]);
  expect(await readTextFile(file)).toBe('last');
});

async function linesOf(file: string): Promise<string[]> {
  const lines: string[] = [];
  for await (const line of readLinesFromEnd(file)) lines.push(line);
  return lines;
}

test('reads the lines of a long file from its end', async () => {
  const file = inFolder('long.txt');
  // Both long lines span many chunks of 65,536 bytes. The file has 4,400,018 bytes, so chunks read
  // from its end start at even offsets, while the two-byte Hebrew letters start at odd ones, from
  // 7 on. The chunk boundaries within that line therefore cut a letter in half, which garbles it
  // unless the bytes are joined before decoding.
  const lines = ['first', '', 'ש'.repeat(700_000), 'after', 'x'.repeat(3_000_000), 'é', ''];
  writeFileSync(file, lines.join('\n'));
  expect(await linesOf(file)).toEqual(lines.reverse());
  expect(await linesOf(inFolder('none.txt'))).toEqual([]);
});

test('appends a line, also after a truncated one', async () => {
  const file = inFolder('logs/runs.jsonl');
  // Each line holds the number of lines found in its turn. The missing file gives 0; after that,
  // `0\n` counts as two lines because the final break is followed by an empty one, so 1 is
  // skipped.
  const counted = Array.from({ length: 5 }, () =>
    appendLine(file, async () => String((await linesOf(file)).length)),
  );
  await Promise.all(counted);
  expect(readFileSync(file, 'utf8')).toBe('0\n2\n3\n4\n5\n');

  // An unchanged inode shows that the line was appended in place: a replacement by renaming would
  // bring a new one.
  const { ino } = statSync(file);
  writeFileSync(file, '{"half":');
  await appendLine(file, () => 'whole');
  expect(readFileSync(file, 'utf8')).toBe('{"half":\nwhole\n');
  await expect(
    appendLine(file, () => {
      throw new Error('no');
    }),
  ).rejects.toThrow('no');
  // 8 bytes of the truncated line, its added break and 6 bytes of `whole\n` make 15, so the failed
  // call wrote nothing.
  expect(statSync(file)).toMatchObject({ ino, size: 15 });
});
