import type { Socket } from 'socket.io-client';
import type { PageToServerEvents, ServerToPageEvents } from '../../../shared/event-channel';

/**
 * Takes live messages in batches, the next one when the last has been handled. The listeners are
 * called as if each message had come by itself, and `onHandled` after them.
 */
export function takeLiveMessages(
  socket: Socket<ServerToPageEvents, PageToServerEvents>,
  onHandled = () => {},
): void {
  const take = () =>
    socket.emit('take-live-messages', (messages) => {
      // In a microtask each, so that one that throws doesn't stop the others.
      for (const [name, event] of messages) {
        queueMicrotask(() => {
          for (const listener of [...socket.listeners(name)])
            (listener as (data: unknown) => void).call(socket, event);
        });
      }
      queueMicrotask(onHandled);
      queueMicrotask(take);
    });
  socket.on('connect', take);
}
