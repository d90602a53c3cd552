/** Names of temporary files, and the cleanup of those that a crash has left. */
import { randomUUID } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';

const HOUR_MS = 3_600_000;

/** In the same folder, because a rename is atomic only within one file system. */
export function temporaryNameFor(file: string): string {
  return `${file}.${randomUUID().slice(0, 8)}.tmp`;
}

/** Python's `tempfile` also uses eight letters, digits and underscores. */
const TEMPORARY_NAME = /.\.[a-z\d_]{8}\.tmp$/;

async function removeWhenOld(file: string): Promise<void> {
  const { mtimeMs } = await stat(file);
  if (Date.now() - mtimeMs > HOUR_MS) await rm(file, { recursive: true });
}

/**
 * Deletes leftovers of interrupted writes below a folder. Recent ones are kept, because another
 * copy of the app may be writing them. Never rejects: a file that can't be deleted is retried at
 * the next start.
 */
export async function removeAbandonedFiles(folder: string): Promise<void> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  const abandoned = names.filter((name) => TEMPORARY_NAME.test(name));
  await Promise.allSettled(abandoned.map((name) => removeWhenOld(path.join(folder, name))));
}
