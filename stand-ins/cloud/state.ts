import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { CloudUser } from './accounts';
import type { StoredDocument } from './documents/store';
import { makePrivateKey } from './signer';

interface SavedState {
  privateKey: string;
  users: Record<string, CloudUser>;
  documents: Record<string, StoredDocument>;
}

function readSavedState(file: string): SavedState | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as SavedState;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw new Error(`The local cloud can't read ${file}.`, { cause: error });
  }
}

/**
 * All that the cloud remembers. With a folder it outlives the process: the signing key too, or a
 * page that is still signed in would be signed out by the next start.
 */
export function openState(folder?: string) {
  const file = folder ? path.join(folder, 'cloud.json') : null;
  const saved = file ? readSavedState(file) : null;
  const privateKey = saved?.privateKey ?? makePrivateKey();
  const users = new Map(Object.entries(saved?.users ?? {}));
  const documents = new Map(Object.entries(saved?.documents ?? {}));

  function save(): void {
    if (!file) return;
    const state: SavedState = {
      privateKey,
      users: Object.fromEntries(users),
      documents: Object.fromEntries(documents),
    };
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, JSON.stringify(state), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  }

  if (!saved) save();
  return { privateKey, users, documents, save };
}

export type CloudState = ReturnType<typeof openState>;
