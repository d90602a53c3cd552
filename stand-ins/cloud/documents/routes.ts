/*
 * Serves commits, batch reads, queries and single reads of documents over HTTP. The handlers turn
 * the URL into a path below the project's database, identify the caller from the `Authorization`
 * header and check access before they touch the store. Inside the store, documents are known by
 * their short path; full names with the `root` prefix appear only in requests and responses.
 */
import { Router, type Request } from 'express';
import * as z from 'zod';
import type { CloudContext } from '../context';
import { CloudError, invalidArgument } from '../errors';
import { parseBody } from '../parse-body';
import { assertMayRead, assertMayWrite, identifyCaller } from './access';
import { querySchema, runQuery } from './query';
import { assertDocumentPath, commitSchema, type DocumentStore, type StoredDocument } from './store';

const batchGetSchema = z.strictObject({ documents: z.array(z.string()) });

/** The Firestore REST API: reads, writes and one kind of query. */
export function documentRoutes(cloud: CloudContext, store: DocumentStore, now: () => number) {
  const router = Router();
  const root = `projects/${cloud.projectId}/databases/(default)/documents`;
  const callerOf = (request: Request) => identifyCaller(cloud, request.headers.authorization);
  const readTime = () => new Date(now()).toISOString();

  const describe = (path: string, document: StoredDocument) => ({
    name: `${root}/${path}`,
    ...document,
  });

  function pathOf(name: string): string {
    // The slash after `root` matters: without it, a longer name that merely begins with `root`
    // would pass.
    if (!name.startsWith(`${root}/`)) throw invalidArgument(`Not a document of ${root}: ${name}`);
    const path = name.slice(root.length + 1);
    assertDocumentPath(path);
    return path;
  }

  /**
   * The parts of an address: the database itself (`''`) or a path below it, and the method after
   * it.
   */
  function readAddress(request: Request): { path: string; call: string | undefined } {
    // The lazy group leaves a final colon and word to the method: an address ending in
    // `/documents:commit` gives `commit` as `call`. Without such an ending, `call` is undefined.
    const [, address = '', call] = /^\/v1\/(.*?)(?::([A-Za-z]+))?$/.exec(request.path) ?? [];
    // Decoding comes after the match, so an encoded colon in a document's name isn't taken for the
    // start of a method.
    const name = address.split('/').map(decodeURIComponent).join('/');
    if (name !== root && !name.startsWith(`${root}/`)) {
      throw new CloudError(404, 'NOT_FOUND', `This cloud serves only ${root}.`);
    }
    return { path: name.slice(root.length + 1), call };
  }

  router.post(/^\/v1\/projects\//, async (request, response) => {
    const { path, call } = readAddress(request);
    const caller = await callerOf(request);

    if (call === 'commit') {
      const { writes } = parseBody(commitSchema, request.body);
      // Every write is checked before the commit starts, so a single refusal leaves the store
      // unchanged.
      for (const write of writes) assertMayWrite(caller, pathOf(write.update.name), write);
      response.json(store.commit(writes, pathOf));
    } else if (call === 'batchGet') {
      const names = parseBody(batchGetSchema, request.body).documents;
      // One name that is malformed or refused fails the whole batch, while a document that doesn't
      // exist is only reported as `missing`.
      const replies = names.map((name) => {
        const documentPath = pathOf(name);
        assertMayRead(caller, documentPath);
        const document = store.read(documentPath);
        return document
          ? { found: describe(documentPath, document), readTime: readTime() }
          : { missing: name, readTime: readTime() };
      });
      response.json(replies);
    } else if (call === 'runQuery') {
      const { structuredQuery: query } = parseBody(querySchema, request.body);
      // For a query on the database itself `path` is empty and is dropped: `users` stays `users`.
      // Below `users/u1`, the collection `notes` becomes `users/u1/notes`.
      const collection = [path, query.from[0].collectionId].filter(Boolean).join('/');
      // Access is decided once for the collection. A user passes below `users/<uid>`, but not for
      // `users` itself.
      assertMayRead(caller, collection);
      const found = runQuery(store, collection, query).map(([documentPath, document]) => ({
        document: describe(documentPath, document),
        readTime: readTime(),
      }));
      // An empty result still answers with one entry, which carries just the read time.
      response.json(found.length > 0 ? found : [{ readTime: readTime() }]);
    } else {
      throw new CloudError(501, 'UNIMPLEMENTED', `This cloud doesn't serve ${request.path}.`);
    }
  });

  router.get(/^\/v1\/projects\//, async (request, response) => {
    const { path } = readAddress(request);
    // Rejects collections and the database itself, even before the caller is identified.
    assertDocumentPath(path);
    assertMayRead(await callerOf(request), path);
    const document = store.read(path);
    if (!document) throw new CloudError(404, 'NOT_FOUND', `Document "${root}/${path}" not found.`);
    response.json(describe(path, document));
  });

  return router;
}
