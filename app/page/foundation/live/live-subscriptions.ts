import { normalizeBarSize } from '../../../shared/bar-sizes';
import type {
  LiveBarsRequest,
  LiveBarsSubscribeAck,
  LiveBarStatusEvent,
} from '../../../shared/live-bars';
import type { ApiSocket } from '../api';
import { listen } from './listen';

/** Called once for each newly subscribed pair, not for one that was already live. */
export type OnSubscribed = (pair: LiveBarsRequest, answer: LiveBarsSubscribeAck) => void;

/**
 * The retry delay for a pair that no provider could serve. Any change of subscriptions retries
 * earlier.
 */
const RETRY_MS = 30_000;

interface Follower {
  pairs: readonly LiveBarsRequest[];
  onSubscribed?: OnSubscribed;
}

export interface LiveSubscriptions {
  /**
   * Keeps the pairs subscribed; their events arrive on the socket. Returns the unsubscribe
   * function.
   */
  follow(pairs: readonly LiveBarsRequest[], onSubscribed?: OnSubscribed): () => void;
  /** Sends the subscriptions on each connect of the socket. Returns the stop function. */
  serve(socket: ApiSocket): () => void;
}

const keyOf = ({ symbol, barSize }: LiveBarsRequest) => `${symbol}::${barSize}`;

const normalize = ({ symbol, barSize }: LiveBarsRequest): LiveBarsRequest => ({
  symbol: symbol.trim().toUpperCase(),
  barSize: normalizeBarSize(barSize),
});

/**
 * Shares live-bar subscriptions among rows, charts, strategies and alerts: each pair is subscribed
 * once, and unsubscribed when its last follower leaves.
 */
export function createLiveSubscriptions(): LiveSubscriptions {
  const followers = new Set<Follower>();
  /** The pairs subscribed on this connection. */
  const held = new Map<string, LiveBarsRequest>();
  let socket: ApiSocket | null = null;
  let isDue = false;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;

  function lose(pair: LiveBarsRequest): void {
    held.delete(keyOf(pair));
    clearTimeout(retryTimer);
    retryTimer = setTimeout(updateSoon, RETRY_MS);
  }

  function subscribe(key: string, pair: LiveBarsRequest): void {
    held.set(key, pair);
    socket?.emit('subscribe-live-bars', pair, (answer) => {
      if (held.get(key) !== pair) return;
      if (!answer.success) lose(pair);
      for (const { pairs, onSubscribed } of followers) {
        if (pairs.some((wanted) => keyOf(wanted) === key)) onSubscribed?.(pair, answer);
      }
    });
  }

  function update(): void {
    isDue = false;
    if (!socket?.connected) return;
    const wanted = new Map<string, LiveBarsRequest>();
    for (const { pairs } of followers) for (const pair of pairs) wanted.set(keyOf(pair), pair);
    for (const [key, pair] of held) {
      if (wanted.has(key)) continue;
      held.delete(key);
      socket.emit('unsubscribe-live-bars', pair);
    }
    for (const [key, pair] of wanted) if (!held.has(key)) subscribe(key, pair);
  }

  /** Batches changes, so that a pair that moves between followers stays subscribed. */
  function updateSoon(): void {
    if (isDue) return;
    isDue = true;
    queueMicrotask(update);
  }

  return {
    follow(pairs, onSubscribed) {
      const follower: Follower = { pairs: pairs.map(normalize), onSubscribed };
      followers.add(follower);
      updateSoon();
      return () => {
        followers.delete(follower);
        updateSoon();
      };
    },

    serve(opened) {
      socket = opened;
      const takeStatus = ({ status, provider, ...pair }: LiveBarStatusEvent) => {
        // An error without a provider means that the server has dropped the subscription.
        if (status === 'error' && !provider && held.has(keyOf(pair))) lose(pair);
      };
      const stop = listen(opened, {
        connect: updateSoon,
        disconnect: () => held.clear(),
        'live-bar-status': takeStatus,
      });
      updateSoon();
      return () => {
        stop();
        clearTimeout(retryTimer);
        held.clear();
        socket = null;
      };
    },
  };
}
