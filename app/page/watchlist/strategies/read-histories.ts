import type { LiveBarStatusEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { createLogger } from '../../foundation/logger';
import { currentTradingDate } from '../market-day';
import type { StrategySubscriptionPair } from '../types';
import { joinHistory } from './strategy-series';

/** How soon a failed history is asked for again, and the history of a new day. */
const CHECK_MS = 60_000;

const logger = createLogger('WatchList');

interface HistoryReading {
  pairs: readonly StrategySubscriptionPair[];
  socket: ApiSocket | null;
  /** The day whose history each pair has, or waits for. Kept from one reading to the next. */
  days: Map<string, string>;
  read: (pair: StrategySubscriptionPair, day: string) => Promise<MarketBar[]>;
  /** The pair's live bars; undefined when nobody wants them any more. */
  getBars: (pair: StrategySubscriptionPair) => MarketBar[] | undefined;
  setBars: (pair: StrategySubscriptionPair, bars: MarketBar[]) => void;
}

const keyOf = ({ symbol, barSize }: Pick<LiveBarStatusEvent, 'symbol' | 'barSize'>) =>
  `${symbol} ${barSize}`;

/**
 * Puts the history of the day before the live bars of each pair: once a day, and again when their
 * stream had broken off. Answers how to end that.
 */
export function readHistories({
  pairs,
  socket,
  days,
  read,
  getBars,
  setBars,
}: HistoryReading): () => void {
  const keys = new Set(pairs.map(keyOf));
  for (const key of days.keys()) if (!keys.has(key)) days.delete(key);

  async function load(pair: StrategySubscriptionPair): Promise<void> {
    const key = keyOf(pair);
    const day = currentTradingDate(pair.symbol);
    if (days.get(key) === day) return;
    days.set(key, day);
    const before = getBars(pair);
    try {
      const history = await read(pair, day);
      const live = getBars(pair);
      if (live) setBars(pair, joinHistory(history, { live, before, day, barSize: pair.barSize }));
    } catch (error) {
      days.delete(key);
      logger.error(`Failed to load strategy ${pair.barSize} bars for ${pair.symbol}:`, error);
    }
  }

  const broken = new Set<string>();
  function takeStatus({ status, ...pair }: LiveBarStatusEvent): void {
    const key = keyOf(pair);
    if (status === 'error' || status === 'stopped') broken.add(key);
    // What was traded meanwhile is only in the history.
    else if (status === 'streaming' && broken.delete(key)) days.delete(key);
  }

  const loadMissing = () => pairs.forEach((pair) => void load(pair));
  loadMissing();
  const timer = setInterval(loadMissing, CHECK_MS);
  const stop = socket && listen(socket, { 'live-bar-status': takeStatus });
  return () => {
    clearInterval(timer);
    stop?.();
  };
}
