import { errorMessage } from '../../../shared/errors';
import type { LiveBarStatusEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { createLogger } from '../../foundation/logger';
import { currentTradingDate } from '../market-day';
import type { StrategySeries, StrategySubscriptionPair } from '../types';
import { isOnOldScale } from './old-scale';
import { joinHistory } from './strategy-series';

const CHECK_MS = 5_000;
/** The least time between two requests for the same history of one day. */
const RETRY_MS = 60_000;
/** Sooner after a break of the stream, since strategies wait. Doubled while it keeps breaking. */
const MIN_RELOAD_MS = 5_000;

const logger = createLogger('WatchList');

/** The last request for a pair's history. */
export interface HistoryRequest {
  day: string;
  startedAt: number;
  /** How long after the start it may be repeated when its stream breaks. */
  reloadAfterMs: number;
  state: 'pending' | 'outdated' | Exclude<StrategySeries['history'], 'loading'>;
  /** Its stream has broken off since. */
  isStreamBroken?: boolean;
  /** Its days before today were on the scale from before a split. */
  hadOldScale?: boolean;
}

interface HistoryReading {
  pairs: readonly StrategySubscriptionPair[];
  socket: ApiSocket | null;
  /** By pair. Kept from one reading to the next. */
  requests: Map<string, HistoryRequest>;
  /**
   * Null when there is none to be had, so that the live bars are all. `isRescaled` says that a cached
   * one is no longer right.
   */
  read: (
    pair: StrategySubscriptionPair,
    day: string,
    isRescaled: boolean,
  ) => Promise<MarketBar[] | null>;
  /** The pair's live bars; undefined when nobody wants them any more. */
  getBars: (pair: StrategySubscriptionPair) => MarketBar[] | undefined;
  change: (pair: StrategySubscriptionPair, change: Partial<StrategySeries>) => void;
}

const keyOf = ({ symbol, barSize }: Pick<LiveBarStatusEvent, 'symbol' | 'barSize'>) =>
  `${symbol} ${barSize}`;

function findReloadDelay(previous: HistoryRequest | undefined, now: number): number {
  const isRepeated = previous?.state === 'outdated' && now - previous.startedAt < RETRY_MS;
  return isRepeated ? Math.min(previous.reloadAfterMs * 2, RETRY_MS) : MIN_RELOAD_MS;
}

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

  // Every strategy reads minutes too, and a day's own bar begins with the regular session only.
  const hasOldScale = (pair: StrategySubscriptionPair, bars: MarketBar[]) =>
    isOnOldScale(pair, bars, getBars({ ...pair, barSize: '1 min' })?.at(-1));

  async function load(pair: StrategySubscriptionPair, day: string): Promise<void> {
    const key = keyOf(pair);
    // A refusal stays in sight until the next answer.
    if (requests.get(key)?.state !== 'failed') change(pair, { history: 'loading', error: null });
    const startedAt = Date.now();
    const previous = requests.get(key);
    const reloadAfterMs = findReloadDelay(previous, startedAt);
    const request: HistoryRequest = { day, startedAt, reloadAfterMs, state: 'pending' };
    requests.set(key, request);
    const before = getBars(pair);
    try {
      const history = await read(pair, day, previous?.hadOldScale === true);
      const live = getBars(pair);
      // Another request has followed, since this answer lacks what was traded meanwhile.
      if (!live || requests.get(key) !== request) return;
      request.state = history?.length === 0 ? 'empty' : 'loaded';
      const bars = history
        ? joinHistory(history, { live, before, day, barSize: pair.barSize })
        : live;
      if (hasOldScale(pair, bars)) {
        request.hadOldScale = true;
        throw new Error('The days before today are still on the scale from before a split.');
      }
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
    if (request.state === 'pending') return false;
    if (request.state === 'loaded') {
      request.hadOldScale = hasOldScale(pair, getBars(pair) ?? []);
      return request.hadOldScale;
    }
    // Without a trade there is nothing to load.
    if (request.state === 'empty' && !getBars(pair)?.length) return false;
    const delay = request.state === 'outdated' ? request.reloadAfterMs : RETRY_MS;
    return Date.now() - request.startedAt >= delay;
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
