/** Serves the page: its files, and its entry document for each address that the page knows. */
import path from 'node:path';
import express, { type Express, type RequestHandler } from 'express';
import { readTextFile } from '../platform/files';
import { LOCAL_CLOUD_ELEMENT_ID, type LocalCloud } from '../shared/local-cloud';

export interface PageBuild {
  /** The files, for everyone. What names none of them passes on. */
  serveFiles(application: Express): void;
  /** The entry document for every GET outside `/api` that nothing before has answered. */
  serveAddresses(application: Express): void;
}

/** Tells the page of its cloud. */
export function addLocalCloud(entryDocument: string, localCloud: LocalCloud): string {
  // Inside a script element only `<` could end it.
  const json = JSON.stringify(localCloud).replaceAll('<', '\\u003c');
  const element = `<script type="application/json" id="${LOCAL_CLOUD_ELEMENT_ID}">${json}</script>`;
  return entryDocument.replace('</head>', () => `${element}</head>`);
}

/** Nothing is served as long as the folder holds no entry document. */
export function openPageBuild(folder: string, localCloud: LocalCloud | null): PageBuild {
  const sendEntryDocument: RequestHandler = async (_request, reply, next) => {
    const text = await readTextFile(path.join(folder, 'index.html'));
    if (text === null) return next();
    reply
      .type('html')
      // In a frame, a web site could lay its own buttons over those that trade.
      .set({ 'Cache-Control': 'no-cache', 'Content-Security-Policy': "frame-ancestors 'none'" })
      .send(localCloud ? addLocalCloud(text, localCloud) : text);
  };

  return {
    serveFiles(application) {
      application.get(['/', '/index.html'], sendEntryDocument);
      const options = { index: false, redirect: false };
      // What is in them names them, so the browser needn't ask at each start whether they changed.
      const assets = express.static(path.join(folder, 'assets'), {
        ...options,
        immutable: true,
        maxAge: '1y',
      });
      application.use('/assets', assets);
      application.use(express.static(folder, options));
    },
    serveAddresses(application) {
      application.get(/^\/(?!api(\/|$))/i, sendEntryDocument);
    },
  };
}
