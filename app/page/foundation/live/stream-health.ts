import { serverLink } from '../api';
import { createStore, useStore } from '../store';

/** Whether live prices arrive. Unknown until the first one, and on screens without live data. */
export type FeedHealth = 'unknown' | 'working' | 'down';

/**
 * Updated by the live subscriptions of the open screen. A stream without new prices hasn't failed.
 */
export const streamHealth = createStore<{ feed: FeedHealth }>({ feed: 'unknown' });

/** Down while the server is unreachable, or if all followed streams have failed. */
export function useFeedHealth(): FeedHealth {
  const { isUnreachable } = useStore(serverLink);
  const { feed } = useStore(streamHealth);
  return isUnreachable ? 'down' : feed;
}
