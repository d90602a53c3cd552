/** Cross-origin rules: which pages may call the API. */
import type { RequestHandler } from 'express';
import { isFromForeignPage } from '../platform/foreign-page';
import type { ApiErrorReply } from '../shared/api';

/** The development page with hot reload runs on its own port. */
export const DEVELOPMENT_PAGE_PORT = 3020;

/** Checks an `Origin` header: only localhost pages on these ports pass. */
export function createOriginCheck(pagePorts: readonly number[]): (origin: string) => boolean {
  const allowed = new Set(
    pagePorts.flatMap((port) =>
      // Browsers omit the default port.
      ['127.0.0.1', 'localhost'].map((host) => new URL(`http://${host}:${port}`).origin),
    ),
  );
  return (origin) => allowed.has(origin);
}

/** Rejects other origins before any route runs. Programs send no `Origin` and pass. */
export function admitOrigins(isAllowedOrigin: (origin: string) => boolean): RequestHandler {
  return (request, reply, next) => {
    const { origin } = request.headers;
    // Navigation and images are allowed: any page may link to ours.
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
