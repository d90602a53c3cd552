import type { ServerToPageEvents } from '../../../shared/event-channel';
import type { ApiSocket } from '../api';

type Listeners = Partial<ServerToPageEvents & { connect: () => void; disconnect: () => void }>;

/** Adds listeners to the socket. Returns the function that removes them. */
export function listen(socket: ApiSocket, listeners: Listeners): () => void {
  // `Object.entries` loses the type link between each event name and its listener.
  const pairs = Object.entries(listeners) as [never, never][];
  for (const [name, listener] of pairs) socket.on(name, listener);
  return () => {
    for (const [name, listener] of pairs) socket.off(name, listener);
  };
}
