import { createLogger } from '../../foundation/logger';
import type { Desk } from '../desk/desk';

const logger = createLogger('WatchList');

/**
 * Reconnects the socket, which may be dead after a sleep without noticing. Subscribers to live data
 * subscribe and reload once the feed is active.
 */
export function restoreLiveData({ connection, list }: Desk, reason: string): void {
  const { socket } = connection.get();
  if (!socket || list.get().symbols.length === 0) return;
  logger.info(`Restoring UI market data after ${reason}.`);
  connection.set({ feed: 'restoring', isConnected: false });
  socket.disconnect().connect();
}
