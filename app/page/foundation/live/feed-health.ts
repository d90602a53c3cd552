import { use, useEffect, useState } from 'react';
import type { MarketDataProviderId } from '../../../shared/market-data-providers';
import { createApiSocket, serverLink } from '../api';
import { IdleDataSaverContext } from '../idle';
import { useStore } from '../store';
import { listen } from './listen';
import { createLiveSubscriptions } from './live-subscriptions';

export interface FeedHealth {
  /** Whether live prices arrive. A stream without new prices hasn't failed. */
  state: 'unknown' | 'working' | 'down';
  /** The last to send any: not the preferred one while its prices stand still. */
  provider?: MarketDataProviderId;
}

/** Followed on every screen, so that the state doesn't depend on what the screen itself shows. */
const WATCHED_PAIR = { symbol: 'SPY', barSize: '1 min' };

/** Reports each change. Returns the function that stops it. */
function followFeedHealth(onChange: (change: FeedHealth) => void): () => void {
  const socket = createApiSocket();
  const subscriptions = createLiveSubscriptions();
  const markWorking = ({ provider }: { provider?: MarketDataProviderId }) =>
    onChange({ state: 'working', provider });
  listen(socket, {
    disconnect: () => onChange({ state: 'unknown' }),
    'live-tick': markWorking,
    'live-bar': markWorking,
    'live-bar-status': ({ status, provider }) => {
      if (status === 'streaming') markWorking({ provider });
      else if (status === 'error' || status === 'stopped') onChange({ state: 'down' });
    },
  });
  const stopServing = subscriptions.serve(socket);
  subscriptions.follow([WATCHED_PAIR], (_pair, { success }) => {
    if (!success) onChange({ state: 'down' });
  });
  return () => {
    stopServing();
    socket.disconnect();
  };
}

/** Call this in one place only: each call has a connection of its own. */
export function useFeedHealth(): FeedHealth {
  const [state, setState] = useState<FeedHealth['state']>('unknown');
  const [provider, setProvider] = useState<MarketDataProviderId>();
  const { isUnreachable } = useStore(serverLink);
  const { isUiDataSaverActive } = use(IdleDataSaverContext);
  useEffect(() => {
    if (isUiDataSaverActive) return;
    return followFeedHealth((change) => {
      setState(change.state);
      if (change.provider) setProvider(change.provider);
    });
  }, [isUiDataSaverActive]);
  return { state: isUnreachable ? 'down' : state, provider };
}
