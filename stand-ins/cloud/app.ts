/*
 * Builds the HTTP front of the local cloud. A request first passes the check for local callers,
 * then JSON parsing, then the Google, identity and document routes, and ends at a 404 if none of
 * them answers. Refusals are thrown as CloudError anywhere along this path, and the error handler,
 * registered last, turns them into one JSON shape.
 */
import express, { type ErrorRequestHandler, type RequestHandler } from 'express';
import { namesLoopbackHost } from '../../app/platform/loopback';
import type { CloudContext } from './context';
import { documentRoutes } from './documents/routes';
import type { DocumentStore } from './documents/store';
import { CloudError } from './errors';
import { googleSignInRoutes } from './google-sign-in';
import { identityRoutes } from './identity';

/**
 * Accepts only local pages: a sign-in here gives access to the local server, and any website can
 * send requests to the loopback address.
 */
const admitLocalPages: RequestHandler = (request, response, next) => {
  const { origin } = request.headers;
  // An origin that isn't a URL counts as foreign too, such as the "null" that a sandboxed frame
  // sends.
  const isForeign =
    origin !== undefined && !(URL.canParse(origin) && namesLoopbackHost(new URL(origin).host));
  if (isForeign || !namesLoopbackHost(request.headers.host)) {
    throw new CloudError(403, 'PERMISSION_DENIED', 'Only pages of this computer are served.');
  }
  if (origin) {
    response.set({
      'Access-Control-Allow-Origin': origin,
      'Access-Control-Allow-Headers': request.headers['access-control-request-headers'] ?? '*',
      Vary: 'Origin',
    });
  }
  if (request.method === 'OPTIONS') response.sendStatus(204);
  else next();
};

/**
 * Express recognizes an error handler by its four parameters, so the unused last one must stay.
 */
const answerError: ErrorRequestHandler = (error: Error, _request, response, _next) => {
  const refusal =
    error instanceof CloudError ? error : new CloudError(500, 'INTERNAL', error.message);
  if (refusal !== error) console.error('The local cloud failed:', error);
  const { httpStatus: code, status, message } = refusal;
  response.status(code).json({ error: { code, status, message } });
};

export function createCloudApp(cloud: CloudContext, documents: DocumentStore) {
  const app = express();
  app.disable('x-powered-by');
  app.use(admitLocalPages);
  // The Firestore library sends JSON as plain text to avoid a preflight request.
  app.use(express.json({ type: ['application/json', 'text/plain'], limit: '2mb' }));
  app.get('/token-keys', (_request, response) => {
    response.json(cloud.signer.keySet);
  });
  app.use(googleSignInRoutes(cloud));
  app.use(identityRoutes(cloud));
  app.use(documentRoutes(cloud, documents, cloud.now));
  // Must follow the routes, because it matches every path and method.
  app.use((request) => {
    throw new CloudError(404, 'NOT_FOUND', `This cloud doesn't serve ${request.path}.`);
  });
  app.use(answerError);
  return app;
}
