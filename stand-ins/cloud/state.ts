/*
 * Loads the signing key, users and documents from one JSON file, or starts with a new key and
 * empty maps. Callers change the returned maps in place, and `save` writes the whole state again;
 * without a folder it does nothing.
 */
import path from 'node:path';
import { readTextFileSync, replaceFileSync } from '../../app/platform/files';
import type { CloudUser } from './accounts';
import type { StoredDocument } from './documents/store';
import { makePrivateKey } from './signer';

interface SavedState {
  privateKey: string;
  users: Record<string, CloudUser>;
  documents: Record<string, StoredDocument>;
}

/**
 * The cloud's state. Stored if there is a folder, including the signing key: otherwise a restart
 * would sign out open pages.
 */
export function openState(folder?: string) {
  const file = folder ? path.join(folder, 'cloud.json') : null;
  const text = file ? readTextFileSync(file) : null;
  // Malformed JSON throws here, before anything could overwrite the file.
  const saved = text === null ? null : (JSON.parse(text) as SavedState);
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
    replaceFileSync(file, JSON.stringify(state), { mode: 0o600 });
  }

  // Stores a new key at once, so that it survives a restart even if nothing else is saved.
  if (!saved) save();
  return { file, privateKey, users, documents, save };
}

export type CloudState = ReturnType<typeof openState>;
