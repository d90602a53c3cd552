import { createServer } from 'node:http';
import express, { type RequestHandler, type Response } from 'express';
import type { ApiErrorReply } from '../shared/api';
import { namesLoopbackHost } from './loopback';

/**
 * Creates an Express application that accepts only requests with a loopback `Host` header. Paths
 * match in any letter case, for middleware and routes alike. The caller starts the server.
 */
export function createHttpApplication() {
  const application = express();
  application.disable('x-powered-by');
  application.use((request, reply, next) => {
    // In a frame, a web site could lay its own buttons over those that trade.
    reply.set('Content-Security-Policy', "frame-ancestors 'none'");
    if (namesLoopbackHost(request.headers.host)) return next();
    const refusal: ApiErrorReply = {
      success: false,
      error: 'This server answers only under 127.0.0.1 and localhost.',
    };
    reply.status(403).json(refusal);
  });
  return { application, httpServer: createServer(application) };
}

/** Reads JSON bodies. The limit leaves room for a chart's bars and a conversation. */
export function parseJsonBodies(): RequestHandler {
  return express.json({ limit: '25mb' });
}

/** Aborts when the client goes away before the reply is complete. */
export function signalOfDisconnect(reply: Response): AbortSignal {
  const controller = new AbortController();
  const onClose = (): void => {
    if (!reply.writableFinished) controller.abort();
  };
  // The client may have disconnected before the route called this.
  if (reply.destroyed) onClose();
  else reply.once('close', onClose);
  return controller.signal;
}
