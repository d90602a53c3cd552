import { EventEmitter } from 'node:events';
import type {
  InternalLiveBarSubscription,
  MarketDataRouter,
  MarketDataStreamManager,
} from '../../market_data';
import { createLogger } from '../../platform/logger';
import { addDays } from '../../shared/calendar-dates';
import { joinSentences, type CodedText } from '../../shared/coded-texts';
import { AppError, errorMessage, errorText } from '../../shared/errors';
import type { LiveBarEvent } from '../../shared/live-bars';
import type { MarketBar } from '../../shared/market-bars';
import { etDateOf, etToInstant } from '../../shared/market-time';
import { isRecent } from '../../shared/recency';
import { barClockWindow } from '../../shared/session-window';
import type { StrategyFeedRequest } from '../../shared/python-strategy-feeds';
import type { DeployedStrategy } from '../types';
import { BarCache } from './bar-cache';
import { feedRequestOf, keyForRequest } from './feed-request';

const logger = createLogger('StrategyBarFeed');

const HISTORICAL_RETRY_MS = 60_000;

interface StrategyBarFeedOptions {
  marketDataRouter: Pick<MarketDataRouter, 'getHistoricalBars'>;
  /** Without one, the feed serves history only. */
  streamManager?: Pick<MarketDataStreamManager, 'subscribeInternalLiveBars'>;
  historicalTimeoutMs?: number;
}

interface Feed {
  key: string;
  request: StrategyFeedRequest;
  cache: BarCache;
  pendingLoad?: Promise<void> | undefined;
  lastLoadEndedAt: number;
  /** Why the last load didn't bring all bars. */
  failure?: CodedText | undefined;
  subscription?: InternalLiveBarSubscription;
}

interface ClosedBarEvent {
  key: string;
  bar: MarketBar;
}

function warn(what: string, key: string, error: unknown): void {
  logger.warn(`${what} ${key}:`, errorMessage(error, 'unknown reason'));
}

/**
 * Keeps the recent closed bars of every deployed strategy in memory, so that a tick needs no
 * historical request. Emits `closed-bar` for each new or revised bar; listeners may call back in.
 */
export class StrategyBarFeed extends EventEmitter<{ 'closed-bar': [ClosedBarEvent] }> {
  private readonly feeds = new Map<string, Feed>();

  constructor(private readonly options: StrategyBarFeedOptions) {
    super();
  }

  /** Prepares the feeds of these deployments in the background, and drops all others. */
  syncDeployments(deployments: DeployedStrategy[]): void {
    const requests = deployments.map(feedRequestOf).filter(({ symbol }) => symbol);
    const wanted = new Map(requests.map((request) => [keyForRequest(request), request]));
    for (const request of wanted.values()) void this.ensure(request);
    for (const feed of this.feeds.values()) if (!wanted.has(feed.key)) this.drop(feed);
  }

  /**
   * Returns copies, oldest first; none while the history has to be read again. Throws if its source
   * fails: an average of the few bars since then would be wrong.
   */
  async getBars(request: StrategyFeedRequest): Promise<MarketBar[]> {
    if (!request.symbol) throw new Error('StrategyBarFeed requires a symbol.');
    // First, because a silence calls for history.
    this.feeds.get(keyForRequest(request))?.cache.followClock(Date.now());
    const { cache, failure } = await this.ensure(request);
    if (cache.needsHistory && failure) throw new AppError(failure);
    return cache.isBroken ? [] : cache.bars;
  }

  shutdown(): void {
    this.syncDeployments([]);
    this.removeAllListeners();
  }

  private async ensure(request: StrategyFeedRequest): Promise<Feed> {
    const key = keyForRequest(request);
    const feed = this.feeds.get(key) ?? {
      key,
      request,
      cache: new BarCache(request),
      lastLoadEndedAt: 0,
    };
    this.feeds.set(key, feed);
    const hasJustLoaded = isRecent(feed.lastLoadEndedAt, HISTORICAL_RETRY_MS, Date.now());
    if (feed.cache.needsHistory && !hasJustLoaded) {
      feed.pendingLoad ??= this.loadHistory(feed)
        .catch((error: unknown) => {
          warn('Failed to prepare', key, error);
          feed.failure = errorText(error, 'unknown reason');
        })
        .finally(() => {
          feed.lastLoadEndedAt = Date.now();
          feed.pendingLoad = undefined;
        });
    }
    await feed.pendingLoad;
    // Nothing would release the subscription of a feed that was dropped during its load.
    if (this.feeds.get(key) === feed && !feed.subscription?.isActive()) this.subscribe(feed);
    return feed;
  }

  private async loadHistory(feed: Feed): Promise<void> {
    const { request, cache } = feed;
    const { marketDataRouter, historicalTimeoutMs } = this.options;
    const { symbol, barSize, extendedHours, lookbackDays } = request;
    const requestedAt = Date.now();
    const endDate = etDateOf(requestedAt)!;
    const {
      success,
      data,
      cache: days = {},
      warnings = [],
      error,
    } = await marketDataRouter.getHistoricalBars({
      symbol,
      barSize,
      startDate: addDays(endDate, -Math.ceil(lookbackDays)),
      endDate,
      extendedHours,
      ...barClockWindow(symbol, barSize, extendedHours),
      whatToShow: 'TRADES',
      priority: 'interactive',
      ...(historicalTimeoutMs && { historicalTimeoutMs }),
    });
    const failure = joinSentences(warnings) || (error ?? 'unknown reason');
    if (!success) throw new AppError(failure);
    const { missingDates = [], unresolvedDates = [], lostDates = [] } = days;
    // The source no longer keeps this day, though older ones may be cached: history begins after it.
    const lastGone = missingDates.findLast((date) => !unresolvedDates.includes(date));
    const beginsAt = lastGone ? etToInstant(addDays(lastGone, 1))! : 0;
    const bars = data.filter(({ date }) => Date.parse(date) >= beginsAt);
    const firstDay = etDateOf(bars[0]?.date) ?? endDate;
    // Lost days may have had no trades. A position can't wait for them.
    const hasHole = unresolvedDates.some((date) => date > firstDay && !lostDates.includes(date));
    feed.failure = hasHole ? { text: failure } : undefined;
    cache.addHistory(bars, requestedAt, hasHole);
  }

  private subscribe(feed: Feed): void {
    const { key, request, cache } = feed;
    const onBar = (event: LiveBarEvent) => {
      if (this.feeds.get(key) !== feed) return;
      const bar = cache.addLiveBar(event.bar, event.isFinal, Date.now());
      if (bar) this.emit('closed-bar', { key, bar });
    };
    try {
      const { symbol, barSize } = request;
      feed.subscription = this.options.streamManager?.subscribeInternalLiveBars(
        { symbol, barSize },
        onBar,
      );
    } catch (error) {
      warn('Live subscription failed for', key, error);
    }
  }

  private drop({ key, subscription }: Feed): void {
    this.feeds.delete(key);
    try {
      subscription?.unsubscribe();
    } catch (error) {
      warn('Failed to unsubscribe', key, error);
    }
  }
}
