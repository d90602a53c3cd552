import { errorMessage } from '../../../shared/errors';
import type { LiveBarStatusEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { createLogger } from '../../foundation/logger';
import { currentTradingDate } from '../market-day';
import type { StrategySeries, StrategySubscriptionPair } from '../types';
import { joinHistory } from './strategy-series';

const CHECK_MS = 5_000;
/** The least time between two requests for the same history of one day. */
const RETRY_MS = 60_000;

const logger = createLogger('WatchList');

/** The last request for a pair's history. */
export interface HistoryRequest {
  day: string;
  startedAt: number;
  state: 'pending' | 'outdated' | Exclude<StrategySeries['history'], 'loading'>;
  /** Its stream has broken off since. */
  isStreamBroken?: boolean;
}

interface HistoryReading {
  pairs: readonly StrategySubscriptionPair[];
  socket: ApiSocket | null;
  /** By pair. Kept from one reading to the next. */
  requests: Map<string, HistoryRequest>;
  /** Null when there is none to be had, so that the live bars are all. */
  read: (pair: StrategySubscriptionPair, day: string) => Promise<MarketBar[] | null>;
  /** The pair's live bars; undefined when nobody wants them any more. */
  getBars: (pair: StrategySubscriptionPair) => MarketBar[] | undefined;
  change: (pair: StrategySubscriptionPair, change: Partial<StrategySeries>) => void;
}

const keyOf = ({ symbol, barSize }: Pick<LiveBarStatusEvent, 'symbol' | 'barSize'>) =>
  `${symbol} ${barSize}`;

/**
 * Puts the history before the live bars of each pair: once a day, again when their stream had broken
 * off, and again after a failure. Returns the stop function.
 */
export function readHistories({
  pairs,
  socket,
  requests,
  read,
  getBars,
  change,
}: HistoryReading): () => void {
  const byKey = new Map(pairs.map((pair) => [keyOf(pair), pair]));
  for (const key of requests.keys()) if (!byKey.has(key)) requests.delete(key);

  async function load(pair: StrategySubscriptionPair, day: string): Promise<void> {
    const key = keyOf(pair);
    // A refusal stays in sight until the next answer.
    if (requests.get(key)?.state !== 'failed') change(pair, { history: 'loading', error: null });
    const request: HistoryRequest = { day, startedAt: Date.now(), state: 'pending' };
    requests.set(key, request);
    const before = getBars(pair);
    try {
      const history = await read(pair, day);
      const live = getBars(pair);
      // Another request has followed, since this answer lacks what was traded meanwhile.
      if (!live || requests.get(key) !== request) return;
      request.state = history?.length === 0 ? 'empty' : 'loaded';
      const bars = history
        ? joinHistory(history, { live, before, day, barSize: pair.barSize })
        : live;
      change(pair, { bars, history: request.state, error: null });
    } catch (error) {
      if (requests.get(key) !== request) return;
      request.state = 'failed';
      change(pair, { history: 'failed', error: errorMessage(error, 'No answer.') });
      logger.error(`Failed to load strategy ${pair.barSize} bars for ${pair.symbol}:`, error);
    }
  }

  function isDue(pair: StrategySubscriptionPair, day: string): boolean {
    const request = requests.get(keyOf(pair));
    if (request?.day !== day) return true;
    if (request.state === 'pending' || request.state === 'loaded') return false;
    // Without a trade there is nothing to load.
    if (request.state === 'empty' && !getBars(pair)?.length) return false;
    return Date.now() - request.startedAt >= RETRY_MS;
  }

  function loadMissing(): void {
    for (const pair of pairs) {
      const day = currentTradingDate(pair.symbol);
      if (isDue(pair, day)) void load(pair, day);
    }
  }

  function takeStatus({ status, fallbackFrom, ...event }: LiveBarStatusEvent): void {
    const key = keyOf(event);
    const pair = byKey.get(key);
    const request = requests.get(key);
    if (!pair || !request) return;
    // Another provider begins with what is traded from then on.
    const isBroken = status === 'error' || status === 'stopped' || fallbackFrom !== undefined;
    if (isBroken) request.isStreamBroken = true;
    else if (status === 'streaming' && request.isStreamBroken) {
      // What was traded meanwhile is only in the history.
      requests.set(key, { ...request, state: 'outdated', isStreamBroken: false });
      change(pair, { history: 'loading', error: null });
      loadMissing();
    }
  }

  loadMissing();
  const timer = setInterval(loadMissing, CHECK_MS);
  const stop = socket && listen(socket, { 'live-bar-status': takeStatus });
  return () => {
    clearInterval(timer);
    stop?.();
  };
}
