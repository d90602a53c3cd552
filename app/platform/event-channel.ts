import { ServerResponse, type IncomingMessage, type Server as HttpServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import type { PageToServerEvents, ServerToPageEvents } from '../shared/event-channel';
import { isFromForeignPage } from './foreign-page';
import { namesLoopbackHost } from './loopback';

type NoEvents = Record<string, never>;

/**
 * `emit` reaches every page, `to(connection.id).emit` one of them; `engine.clientsCount` counts them.
 */
export type EventChannel = Server<PageToServerEvents, ServerToPageEvents, NoEvents>;
export type EventConnection = Socket<PageToServerEvents, ServerToPageEvents, NoEvents>;

export interface EventChannelOptions {
  httpServer: HttpServer;
  /** Checks the `Origin` header. Local programs send none and are allowed. */
  isAllowedOrigin: (origin: string) => boolean;
}

/** Opens the event channel on the port of the HTTP server. */
export function createEventChannel({
  httpServer,
  isAllowedOrigin,
}: EventChannelOptions): EventChannel {
  function isAllowed({ headers, url = '' }: IncomingMessage): boolean {
    // `j` asks for JSONP, which any page can read through a script tag.
    const isJsonp = new URLSearchParams(url.slice(url.indexOf('?') + 1)).has('j');
    return (
      !isJsonp && namesLoopbackHost(headers.host) && !isFromForeignPage(headers, isAllowedOrigin)
    );
  }

  const channel: EventChannel = new Server(httpServer, {
    serveClient: false,
    cors: { origin: (origin, reply) => reply(null, !origin || isAllowedOrigin(origin)) },
  });
  // The library's `allowRequest` sees only handshakes, not the requests that carry a session id.
  channel.engine.use((request: IncomingMessage, reply: unknown, next: () => void) => {
    if (isAllowed(request)) next();
    else if (reply instanceof ServerResponse) reply.writeHead(403).end();
    else refuseUpgrade(request);
  });
  return channel;
}

function refuseUpgrade({ socket }: IncomingMessage): void {
  // The HTTP server has released the socket, so a reset by the client would go unhandled.
  socket.on('error', () => socket.destroy());
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy());
}
