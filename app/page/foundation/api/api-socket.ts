import { io, type Socket } from 'socket.io-client';
import type { PageToServerEvents, ServerToPageEvents } from '../../../shared/event-channel';
import { apiOrigin } from './api-origin';
import { runOverdueTimers } from '../timers';
import { serverLink } from './server-link';
import { takeLiveMessages } from './take-live-messages';

export type ApiSocket = Socket<ServerToPageEvents, PageToServerEvents>;

/**
 * Opens a live-data socket that reconnects automatically. The caller resubscribes on each
 * `connect`, and disconnects it when done.
 */
export function createApiSocket(): ApiSocket {
  const socket: ApiSocket = io(apiOrigin, { forceNew: true });
  socket.on('connect', () => serverLink.set({ isUnreachable: false }));
  socket.on('connect_error', () => serverLink.set({ isUnreachable: true }));
  takeLiveMessages(socket, runOverdueTimers);
  return socket;
}
