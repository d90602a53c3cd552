import type { Express } from 'express';
import { createHttpApplication, parseJsonBodies } from '../../app/platform/http-application';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { answerApiErrors } from '../../app/server-core';

/** Serves the routes of one area in this process, without authentication. */
export async function serveRoutes(prefix: string, register: (application: Express) => void) {
  const { application, httpServer } = createHttpApplication();
  application.use(parseJsonBodies());
  register(application);
  application.use(answerApiErrors(() => undefined));
  const url = `http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}${prefix}`;

  return {
    url,
    call: async <Body = Record<string, unknown>>(
      path: string,
      body?: object,
      method = body ? 'POST' : 'GET',
    ) => {
      const headers = { 'Content-Type': 'application/json' };
      const reply = await fetch(url + path, { method, headers, body: JSON.stringify(body) });
      return { status: reply.status, body: (await reply.json()) as Body };
    },
    stop: () => closeNow(httpServer),
  };
}
