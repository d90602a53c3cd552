/** Which pages may read the server's answers. */
import type { RequestHandler } from 'express';
import { isFromForeignPage } from '../platform/foreign-page';
import type { ApiErrorReply } from '../shared/api';

/** The page with hot reload comes from a port of its own. */
export const DEVELOPMENT_PAGE_PORT = 3020;

/** Judges an `Origin` header: only pages that come from these ports of this computer pass. */
export function createOriginCheck(pagePorts: readonly number[]): (origin: string) => boolean {
  const allowed = new Set(
    pagePorts.flatMap((port) =>
      // As a browser writes it: without the port when that is the usual one.
      ['127.0.0.1', 'localhost'].map((host) => new URL(`http://${host}:${port}`).origin),
    ),
  );
  return (origin) => allowed.has(origin);
}

/** Refuses other pages before any route runs. Programs send no `Origin` and pass. */
export function admitOrigins(isAllowedOrigin: (origin: string) => boolean): RequestHandler {
  return (request, reply, next) => {
    const { origin } = request.headers;
    // A link on any page may lead to ours, and the page with hot reload shows our images.
    if (origin === undefined && !/^\/api(\/|$)/i.test(request.path)) return next();
    if (isFromForeignPage(request.headers, isAllowedOrigin)) {
      const refusal: ApiErrorReply = {
        success: false,
        error: 'This server answers only the pages of Nimbrel.',
      };
      reply.status(403).json(refusal);
      return;
    }
    if (origin === undefined) return next();
    reply.vary('Origin').set('Access-Control-Allow-Origin', origin);
    if (request.method !== 'OPTIONS' || !request.headers['access-control-request-method']) {
      return next();
    }
    const headers = request.headers['access-control-request-headers'];
    reply.vary('Access-Control-Request-Headers').set({
      'Access-Control-Allow-Methods': 'GET,HEAD,PUT,PATCH,POST,DELETE',
      ...(headers ? { 'Access-Control-Allow-Headers': headers } : {}),
    });
    reply.status(204).end();
  };
}
