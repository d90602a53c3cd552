import type { ServerToPageEvents } from '../../../shared/event-channel';
import type { ApiSocket } from '../api';

type Listeners = Partial<ServerToPageEvents & { connect: () => void; disconnect: () => void }>;

/** Adds listeners to the socket. Returns the function that removes them. */
export function listen(socket: ApiSocket, listeners: Listeners): () => void {
  // The types know each name with its listener, not a list of them.
  const pairs = Object.entries(listeners) as [never, never][];
  for (const [name, listener] of pairs) socket.on(name, listener);
  return () => {
    for (const [name, listener] of pairs) socket.off(name, listener);
  };
}
