import { use, useEffect, useState } from 'react';
import { createApiSocket, serverLink } from '../api';
import { IdleDataSaverContext } from '../idle';
import { useStore } from '../store';
import { listen } from './listen';
import { createLiveSubscriptions } from './live-subscriptions';

/** Whether live prices arrive. A stream without new prices hasn't failed. */
export type FeedHealth = 'unknown' | 'working' | 'down';

/** Followed on every screen, so that the state doesn't depend on what the screen itself shows. */
const WATCHED_PAIR = { symbol: 'SPY', barSize: '1 min' };

/** Reports each change. Returns the function that stops it. */
function followFeedHealth(onChange: (health: FeedHealth) => void): () => void {
  const socket = createApiSocket();
  const subscriptions = createLiveSubscriptions();
  const markWorking = () => onChange('working');
  listen(socket, {
    disconnect: () => onChange('unknown'),
    'live-tick': markWorking,
    'live-bar': markWorking,
    'live-bar-status': ({ status }) => {
      if (status === 'streaming') onChange('working');
      else if (status === 'error' || status === 'stopped') onChange('down');
    },
  });
  const stopServing = subscriptions.serve(socket);
  subscriptions.follow([WATCHED_PAIR], (_pair, { success }) => {
    if (!success) onChange('down');
  });
  return () => {
    stopServing();
    socket.disconnect();
  };
}

/** Call this in one place only: each call has a connection of its own. */
export function useFeedHealth(): FeedHealth {
  const [health, setHealth] = useState<FeedHealth>('unknown');
  const { isUnreachable } = useStore(serverLink);
  const { isUiDataSaverActive } = use(IdleDataSaverContext);
  useEffect(
    () => (isUiDataSaverActive ? undefined : followFeedHealth(setHealth)),
    [isUiDataSaverActive],
  );
  return isUnreachable ? 'down' : health;
}
