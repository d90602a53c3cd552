/**
 * Files that a full disk has no room for. Their content stays in memory until a later write
 * succeeds, so that strategies go on with their positions, and exits reach the user.
 */
import path from 'node:path';
import { isDiskFull, readTextFileSync, replaceFileSync } from './files';
import { createLogger } from './logger';

const logger = createLogger('UnsavedFiles');

const unsaved = new Map<string, string>();

/** Returns null for a missing file. Throws for one that can't be read now. */
export function readLatestText(file: string): string | null {
  return unsaved.get(file) ?? readTextFileSync(file);
}

/** With `isRequired`, a full disk is an error, too. */
export function saveText(file: string, text: string, { isRequired = false } = {}): void {
  if (!unsaved.has(file) && readTextFileSync(file) === text) return;
  try {
    replaceFileSync(file, text);
    unsaved.delete(file);
  } catch (error) {
    if (isRequired || !isDiskFull(error)) throw error;
    if (!unsaved.has(file)) logger.warn('The disk is full. Kept in memory:', file);
    unsaved.set(file, text);
  }
}

/** Call it when the folder has been deleted: a new one may get its name. */
export function forgetUnsaved(folder: string): void {
  for (const file of unsaved.keys()) if (path.dirname(file) === folder) unsaved.delete(file);
}
