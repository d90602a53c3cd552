/*
 * Keeps documents in the shared cloud state, keyed by path, and applies commits to them. `commit`
 * collects the new versions in a map of its own and moves them to the state after the last write
 * has succeeded, then saves. Collections aren't stored: they exist only as prefixes of document
 * paths, which is how `list` finds their members.
 */
import * as z from 'zod';
import { CloudError, invalidArgument } from '../errors';
import type { CloudState } from '../state';
import { readField, writeField } from './field-paths';
import { fieldsSchema, type DocumentFields } from './values';

export interface StoredDocument {
  fields: DocumentFields;
  /** ISO 8601 UTC. */
  createTime: string;
  updateTime: string;
}

/** The writes that the page uses. Others are rejected. */
const writeSchema = z.strictObject({
  update: z.strictObject({ name: z.string(), fields: fieldsSchema.optional() }),
  /** If present, only these fields change: each is set, or removed if `update` lacks it. */
  updateMask: z.strictObject({ fieldPaths: z.array(z.string()).default([]) }).optional(),
  updateTransforms: z
    .array(z.strictObject({ fieldPath: z.string(), setToServerValue: z.literal('REQUEST_TIME') }))
    .default([]),
  currentDocument: z.strictObject({ exists: z.boolean() }).optional(),
});

export const commitSchema = z.strictObject({ writes: z.array(writeSchema).default([]) });

export type DocumentWrite = z.output<typeof writeSchema>;

export function createDocumentStore(state: CloudState, now: () => number) {
  /** Applies all writes or none. `pathOf` strips a document's full name to its path. */
  function commit(writes: DocumentWrite[], pathOf: (name: string) => string) {
    // One time serves the whole commit, so update times, server timestamps and `commitTime` agree
    // exactly.
    const time = new Date(now()).toISOString();
    const changed = new Map<string, StoredDocument>();
    const writeResults = writes.map((write) => {
      const path = pathOf(write.update.name);
      // A later write to the same document builds on the earlier one. Creating `users/u1` twice in
      // a commit with `exists: false` therefore fails at the second write.
      const current = changed.get(path) ?? state.documents.get(path);
      changed.set(path, applyWrite(path, current, write, time));
      const transformResults = write.updateTransforms.map(() => ({ timestampValue: time }));
      return { updateTime: time, transformResults };
    });
    for (const [path, document] of changed) state.documents.set(path, document);
    state.save();
    return { writeResults, commitTime: time };
  }

  return {
    commit,
    read: (path: string) => state.documents.get(path),
    /** Documents directly inside a collection, with their paths. */
    list(collection: string): [string, StoredDocument][] {
      const prefix = `${collection}/`;
      // For `users`, this keeps `users/u1` but not `users/u1/notes/n1`.
      return [...state.documents].filter(
        ([path]) => path.startsWith(prefix) && !path.slice(prefix.length).includes('/'),
      );
    },
  };
}

export type DocumentStore = ReturnType<typeof createDocumentStore>;

function applyWrite(
  path: string,
  current: StoredDocument | undefined,
  write: DocumentWrite,
  time: string,
): StoredDocument {
  // Undefined means no precondition: the write then creates or updates.
  const mustExist = write.currentDocument?.exists;
  if (mustExist === true && !current) {
    throw new CloudError(404, 'NOT_FOUND', `No document to update: ${path}`);
  }
  if (mustExist === false && current) {
    throw new CloudError(409, 'ALREADY_EXISTS', `Document already exists: ${path}`);
  }

  const given = write.update.fields ?? {};
  // With a mask, the write edits a clone, because `writeField` works in place and the stored
  // version must survive if a later write fails. Without a mask, the given fields replace the
  // whole document.
  const fields = write.updateMask ? structuredClone(current?.fields ?? {}) : given;
  for (const fieldPath of write.updateMask?.fieldPaths ?? []) {
    // With `a: 1, b: 2` stored, a mask of `a, b` and an update of `a: 5, c: 7`, the result is `a:
    // 5`: `b` is removed and `c` ignored.
    writeField(fields, fieldPath, readField(given, fieldPath));
  }
  // Transforms come last, so the server's time wins over a value given for the same field.
  for (const { fieldPath } of write.updateTransforms) {
    writeField(fields, fieldPath, { timestampValue: time });
  }
  return { fields, createTime: current?.createTime ?? time, updateTime: time };
}

/** `users/u1` is a document, `users` a collection. */
export function assertDocumentPath(path: string): void {
  // Names alternate between collection and document, so a document has an even number. `/u1` also
  // splits into two names, but one is empty.
  const names = path.split('/');
  if (names.length % 2 !== 0 || names.includes('')) {
    throw invalidArgument(`Not the path of a document: ${path}`);
  }
}
