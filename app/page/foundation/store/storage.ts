/**
 * The page's only access to browser storage. Storage may be full, disabled or edited by hand, so
 * reads return null, and writes that fail warn the user.
 */
import { createLogger } from '../logger';
import { createStore } from './store';

/** `local` survives restarts and is shared by all windows; `session` ends with the window. */
export type StorageScope = 'local' | 'session';

const logger = createLogger('Storage');

/** Keys whose last write failed. Some are written on every tick, so each is logged once. */
const failingKeys = new Set<string>();

/** Whether to warn the user that changes will be lost. Set once for each value, until it is saved. */
export const storageWarning = createStore({ isShown: false });

const storageOf = (scope: StorageScope) => (scope === 'local' ? localStorage : sessionStorage);

/** Returns the raw text under the key, or null. */
export function readStoredText(key: string, scope: StorageScope = 'local'): string | null {
  try {
    return storageOf(scope).getItem(key);
  } catch {
    return null;
  }
}

function markSaved(key: string): void {
  if (failingKeys.delete(key) && failingKeys.size === 0) storageWarning.set({ isShown: false });
}

/**
 * Skips unchanged text, which other windows would read again. Throws when it can't be saved; the
 * old text then stays, and the user is warned.
 */
export function saveStoredText(key: string, text: string, scope: StorageScope = 'local'): void {
  try {
    const storage = storageOf(scope);
    if (storage.getItem(key) !== text) storage.setItem(key, text);
    markSaved(key);
  } catch (error) {
    if (!failingKeys.has(key)) {
      failingKeys.add(key);
      logger.error(`Failed to save ${key}:`, error);
      storageWarning.set({ isShown: true });
    }
    throw error;
  }
}

/** Like `saveStoredText`, but returns whether the text is saved. */
export function writeStoredText(key: string, text: string, scope: StorageScope = 'local'): boolean {
  try {
    saveStoredText(key, text, scope);
    return true;
  } catch {
    return false;
  }
}

/** Returns the JSON value under the key, or null when it is missing or malformed. */
export function readStored(key: string): unknown {
  try {
    return JSON.parse(readStoredText(key) ?? 'null') as unknown;
  } catch {
    return null;
  }
}

/** Saves the value as JSON. Returns whether it was saved. */
export function writeStored(key: string, value: unknown): boolean {
  return writeStoredText(key, JSON.stringify(value));
}

export function removeStored(key: string, scope: StorageScope = 'local'): void {
  markSaved(key);
  try {
    storageOf(scope).removeItem(key);
  } catch {
    // Storage is disabled, so there is nothing to remove.
  }
}

export function listStoredKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return [];
  }
}

/**
 * Calls the listener with the key's new text when another window changes it (null when removed or
 * cleared). Returns the unsubscribe function.
 */
export function subscribeOtherWindows(
  key: string,
  listener: (text: string | null) => void,
): () => void {
  const onStorage = (change: StorageEvent) => {
    // A null key means that the whole storage was cleared.
    if (change.key === key || change.key === null) listener(change.newValue);
  };
  window.addEventListener('storage', onStorage);
  return () => window.removeEventListener('storage', onStorage);
}
