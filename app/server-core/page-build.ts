/** Serves the built page: its files, and its document for every address of the page. */
import path from 'node:path';
import express, { type Express, type RequestHandler } from 'express';
import { readTextFile } from '../platform/files';
import { LOCAL_CLOUD_ELEMENT_ID, type LocalCloud } from '../shared/local-cloud';

/** Embeds the local cloud's settings into the document. */
export function addLocalCloud(entryDocument: string, localCloud: LocalCloud): string {
  // Inside a script element, only `<` could end it.
  const json = JSON.stringify(localCloud).replaceAll('<', '\\u003c');
  const element = `<script type="application/json" id="${LOCAL_CLOUD_ELEMENT_ID}">${json}</script>`;
  return entryDocument.replace('</head>', () => `${element}</head>`);
}

/** Serves nothing while the folder has no document. */
export function openPageBuild(folder: string, localCloud: LocalCloud | null) {
  const sendEntryDocument: RequestHandler = async (_request, reply, next) => {
    const text = await readTextFile(path.join(folder, 'index.html'));
    if (text === null) return next();
    reply
      .type('html')
      .set('Cache-Control', 'no-cache')
      .send(localCloud ? addLocalCloud(text, localCloud) : text);
  };

  return {
    /** Serves the files without authentication. Unknown paths go to the next handler. */
    serveFiles(application: Express): void {
      application.get(['/', '/index.html'], sendEntryDocument);
      const options = { index: false, redirect: false };
      // File names contain a content hash, so browsers may cache them forever.
      const assets = express.static(path.join(folder, 'assets'), {
        ...options,
        immutable: true,
        maxAge: '1y',
      });
      application.use('/assets', assets);
      application.use(express.static(folder, options));
    },
    /** Serves the document for every GET outside `/api` that no route has handled. */
    serveAddresses(application: Express): void {
      application.get(/^\/(?!api(\/|$))/i, sendEntryDocument);
    },
  };
}
