import { serverLink } from '../api';
import { createStore, useStore } from '../store';

/** Written by the subscriptions of the open screen. A stream that is merely quiet hasn't failed. */
export const streamHealth = createStore({ haveAllFailed: false });

/** True while the server is unreachable, or the page follows streams and all have failed. */
export function useIsFeedDown(): boolean {
  const { isUnreachable } = useStore(serverLink);
  const { haveAllFailed } = useStore(streamHealth);
  return isUnreachable || haveAllFailed;
}
