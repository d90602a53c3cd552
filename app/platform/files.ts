/**
 * Crash-safe file access: a crash or a full disk leaves the old file intact, and truncates at most
 * the last line of a log. Use either the async or the sync functions for a file, not both.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { appendFile, mkdir, open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codedText } from '../shared/coded-texts';
import { AppError, errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import { assertDataFolder } from './data-folder';
import { temporaryNameFor } from './temporary-files';

export interface ReplaceOptions {
  /** `0o600` for what only the user may read. */
  mode?: number;
}

/** The file exists but its content is invalid. Never treated as a missing file. */
export class DamagedFileError extends AppError {
  override name = 'DamagedFileError';

  constructor(file: string, cause: unknown) {
    super(`${file} is damaged: ${errorMessage(cause, 'unreadable')}`, { cause });
  }
}

/** Whether the disk takes no more, whatever is written. */
export function isDiskFull(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return ['DISK_FULL', 'ENOSPC', 'EDQUOT', 'EROFS'].includes(code);
}

/** Rethrows a write's error. Users understand a full disk, but not the system's words for it. */
function explainFullDisk(error: unknown): never {
  throw isDiskFull(error) ? new AppError(codedText('DISK_FULL'), { cause: error }) : error;
}

/** The content of the file, or null when there is none. */
export function readFileBytesSync(file: string): Buffer | null {
  try {
    return readFileSync(file);
  } catch (error) {
    return nullWhenMissing(error);
  }
}

export function readTextFileSync(file: string): string | null {
  return readFileBytesSync(file)?.toString() ?? null;
}

/** The JSON object in the file, or null when it is missing, damaged or something else. */
export function readJsonRecordSync(file: string): Record<string, unknown> | null {
  try {
    return parseJsonRecord(readTextFileSync(file) ?? '');
  } catch {
    return null;
  }
}

export async function readTextFile(file: string): Promise<string | null> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    return nullWhenMissing(error);
  }
}

/** How much of a file `readLinesFromEnd` reads at once. */
const CHUNK_BYTES = 2 ** 16;

/**
 * Yields the lines of a file of any length, the last one first, and reads only as much as is asked for. After a
 * final line break, the last line is empty. Yields nothing when there is no file.
 */
export async function* readLinesFromEnd(file: string): AsyncGenerator<string> {
  const handle = await retryWhileHeld(() => open(file)).catch(nullWhenMissing);
  if (!handle) return;
  try {
    /** What has been read of the line that begins further up. */
    let rest: Buffer[] = [];
    for (let { size: start } = await handle.stat(); start > 0;) {
      const length = Math.min(start, CHUNK_BYTES);
      start -= length;
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, start);
      if (bytesRead < length) throw new Error(`${file} was cut off while it was read.`);
      const end = start > 0 ? buffer.indexOf('\n') : 0;
      if (end < 0) {
        rest.unshift(buffer);
        continue;
      }
      const lines = Buffer.concat([buffer, ...rest]).toString('utf8', start > 0 ? end + 1 : 0);
      rest = [buffer.subarray(0, end)];
      yield* lines.split('\n').reverse();
    }
  } finally {
    await handle.close();
  }
}

/** Returns the parsed file, or undefined when it is missing. Rejects with a `DamagedFileError`. */
export async function readJsonFile(file: string): Promise<unknown> {
  return parseJson(file, await readTextFile(file));
}

/**
 * Removes a folder with all that it holds. It is renamed first, so that a file that another program
 * has open keeps the whole folder, not half of it.
 */
export function removeFolderSync(folder: string): void {
  const aside = temporaryNameFor(folder);
  retryWhileHeldSync(() => renameSync(folder, aside));
  rmSync(aside, { recursive: true, force: true, maxRetries: retriesAfterMs.length });
}

/** Replaces the file atomically, creating its folder if needed. */
export function replaceFileSync(
  file: string,
  content: string | Uint8Array,
  { mode }: ReplaceOptions = {},
): void {
  assertDataFolder(file);
  mkdirSync(path.dirname(file), { recursive: true });
  const temporary = temporaryNameFor(file);
  try {
    writeFileSync(temporary, content, { mode, flag: 'wx', flush: true });
    retryWhileHeldSync(() => renameSync(temporary, file));
  } catch (error) {
    rmSync(temporary, { force: true });
    explainFullDisk(error);
  }
}

/** Replaces the file atomically, after all queued changes, creating its folder if needed. */
export function replaceFile(
  file: string,
  content: string | Uint8Array,
  options?: ReplaceOptions,
): Promise<void> {
  return runAlone(file, () => write(file, content, options));
}

export function writeJsonFile(file: string, value: unknown): Promise<void> {
  return replaceFile(file, `${JSON.stringify(value, null, 2)}\n`);
}

/**
 * Reads, transforms and rewrites the file. Other changes to it are queued meanwhile, so `change`
 * must not write the file itself. It receives null for a missing file.
 */
export function updateFile(
  file: string,
  change: (text: string | null) => string | Promise<string>,
): Promise<void> {
  return runAlone(file, async () => write(file, await change(await readTextFile(file))));
}

/**
 * Appends a line without rewriting the file. Other changes to it are queued while `makeLine` runs. After a
 * truncated last line, the new one starts on a line of its own.
 */
export function appendLine(file: string, makeLine: () => string | Promise<string>): Promise<void> {
  return runAlone(file, async () => {
    const line = `${await makeLine()}\n`;
    assertDataFolder(file);
    await mkdir(path.dirname(file), { recursive: true });
    const last = await readLastLine(file);
    // Whole or not at all: a file with nothing but a truncated line would count as damaged.
    if (last === null) await write(file, line);
    // Even an empty addition flushes the new name to the disk.
    const added = last === null ? '' : `${last && '\n'}${line}`;
    await retryWhileHeld(() => appendFile(file, added, { flush: true }));
  });
}

/** Returns null for an empty or missing file. */
async function readLastLine(file: string): Promise<string | null> {
  for await (const last of readLinesFromEnd(file)) return last;
  return null;
}

/**
 * Renames a file that has grown longer than that, after all queued changes, unless `findName` returns null. The next
 * line begins a new one. Windows refuses it while another program has the file open.
 */
export function setAsideLongFile(
  file: string,
  maxBytes: number,
  findName: () => Promise<string | null>,
): Promise<void> {
  return runAlone(file, async () => {
    const size = (await stat(file).catch(nullWhenMissing))?.size ?? 0;
    const aside = size > maxBytes && (await findName());
    if (aside) await rename(file, aside);
  });
}

function parseJson(file: string, text: string | null): unknown {
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new DamagedFileError(file, error);
  }
}

/** Handles the error of a file or folder that may be missing, and rethrows any other. */
export function nullWhenMissing(error: unknown): null {
  const { code, path: file = '' } = error as NodeJS.ErrnoException;
  if (code !== 'ENOENT') throw error;
  assertDataFolder(file);
  return null;
}

/** The tail of each file's queue of pending changes. */
const lastChanges = new Map<string, Promise<unknown>>();

function runAlone<Result>(file: string, task: () => Promise<Result>): Promise<Result> {
  const key = path.resolve(file);
  const earlier = lastChanges.get(key) ?? Promise.resolve();
  const change = earlier.then(task, task).catch(explainFullDisk);
  const forget = (): void => {
    if (lastChanges.get(key) === change) lastChanges.delete(key);
  };
  lastChanges.set(key, change);
  change.then(forget, forget);
  return change;
}

async function write(
  file: string,
  content: string | Uint8Array,
  { mode }: ReplaceOptions = {},
): Promise<void> {
  assertDataFolder(file);
  await mkdir(path.dirname(file), { recursive: true });
  const temporary = temporaryNameFor(file);
  try {
    await writeFile(temporary, content, { mode, flag: 'wx', flush: true });
    await retryWhileHeld(() => rename(temporary, file));
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Windows refuses to change a file while a virus scanner or another program has it open. */
const retriesAfterMs = [10, 20, 50, 100, 200, 400];

function isHeldOpen(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException).code ?? '';
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}

async function retryWhileHeld<Result>(task: () => Promise<Result>): Promise<Result> {
  for (const waitMs of retriesAfterMs) {
    try {
      return await task();
    } catch (error) {
      if (!isHeldOpen(error)) throw error;
      await wait(waitMs);
    }
  }
  return task();
}

function retryWhileHeldSync(task: () => void): void {
  for (const waitMs of retriesAfterMs) {
    try {
      return task();
    } catch (error) {
      if (!isHeldOpen(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  task();
}
