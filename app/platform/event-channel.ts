import type { IncomingMessage, Server as HttpServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import type { PageToServerEvents, ServerToPageEvents } from '../shared/event-channel';
import { namesLoopbackHost } from './loopback';

type NoEvents = Record<string, never>;

/**
 * `emit` reaches every page, `to(connection.id).emit` one of them; `engine.clientsCount` counts them.
 */
export type EventChannel = Server<PageToServerEvents, ServerToPageEvents, NoEvents>;
export type EventConnection = Socket<PageToServerEvents, ServerToPageEvents, NoEvents>;

export interface EventChannelOptions {
  httpServer: HttpServer;
  /** Judges the `Origin` header. A connection without one is let in. */
  isAllowedOrigin: (origin: string) => boolean;
}

/** Opens the event channel on the port of the HTTP server. */
export function createEventChannel({
  httpServer,
  isAllowedOrigin,
}: EventChannelOptions): EventChannel {
  function isAllowed({ headers }: IncomingMessage): boolean {
    const { host, origin } = headers;
    return namesLoopbackHost(host) && (origin === undefined || isAllowedOrigin(origin));
  }

  return new Server(httpServer, {
    serveClient: false,
    cors: { origin: (origin, reply) => reply(null, !origin || isAllowedOrigin(origin)) },
    allowRequest: (request, decide) => {
      const allowed = isAllowed(request);
      if (!allowed && request.headers.upgrade) {
        // The library itself would answer 400, as if the request were badly written.
        request.socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
      }
      decide(null, allowed);
    },
  });
}
