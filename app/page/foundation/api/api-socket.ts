import { io, type Socket } from 'socket.io-client';
import type { PageToServerEvents, ServerToPageEvents } from '../../../shared/event-channel';
import { apiOrigin } from './api-origin';
import { serverLink } from './server-link';

export type ApiSocket = Socket<ServerToPageEvents, PageToServerEvents>;

/**
 * Opens a connection for live data, which comes back by itself whenever it is lost. Whoever opens
 * it sends its subscriptions on each `connect` and disconnects it in the end.
 */
export function createApiSocket(): ApiSocket {
  const socket: ApiSocket = io(apiOrigin, { forceNew: true });
  socket.on('connect', () => serverLink.set({ isUnreachable: false }));
  socket.on('connect_error', () => serverLink.set({ isUnreachable: true }));
  return socket;
}
