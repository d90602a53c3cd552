import { serverLink } from '../api';
import { createStore, useStore } from '../store';

/** Whether live prices arrive; unknown until one has, and on a screen that follows none. */
export type FeedHealth = 'unknown' | 'working' | 'down';

/** Written by the subscriptions of the open screen. A stream that is merely quiet hasn't failed. */
export const streamHealth = createStore<{ feed: FeedHealth }>({ feed: 'unknown' });

/** Down while the server is unreachable, or the page follows streams and all have failed. */
export function useFeedHealth(): FeedHealth {
  const { isUnreachable } = useStore(serverLink);
  const { feed } = useStore(streamHealth);
  return isUnreachable ? 'down' : feed;
}
