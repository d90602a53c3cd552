import type { EventConnection } from '../../platform/event-channel';
import { createLogger } from '../../platform/logger';
import { barSizeToSeconds } from '../../shared/bar-sizes';
import { AppError, InvalidInputError } from '../../shared/errors';
import type { LiveBarEvent, LiveBarsRequest, LiveBarsSource } from '../../shared/live-bars';
import type { MarketDataProviderId } from '../../shared/market-data-providers';
import { normalizeSymbol } from '../../shared/symbols';
import type { BarFeed } from './bar-feed';
import { readEmitIntervals } from './config';
import { describeRefusal, ProviderSwitch, type ProviderSwitchOptions } from './provider-switch';
import { SymbolFeed, type SymbolFeedOptions } from './symbol-feed';

const selectLogger = createLogger('MarketData', 'ProviderSelect');
const reconcileLogger = createLogger('MarketData', 'Reconcile');

type StreamManagerOptions = ProviderSwitchOptions & Omit<SymbolFeedOptions, 'intervals'>;

/** A subscription inside the server. */
export interface InternalLiveBarSubscription extends LiveBarsSource {
  /** False after `unsubscribe`, and once no provider could go on with it. */
  isActive(): boolean;
  unsubscribe(): void;
}

type Connection = Pick<EventConnection, 'id'>;

/**
 * Every live price of the app comes through here. However many pages, strategies and bar sizes want
 * a symbol, one provider is asked for it once, and longer bars are built from what it sends.
 */
export class MarketDataStreamManager {
  private readonly feeds = new Map<string, SymbolFeed>();
  private readonly providers: ProviderSwitch;
  private readonly feedOptions: SymbolFeedOptions;

  constructor(options: StreamManagerOptions) {
    this.providers = new ProviderSwitch(options);
    this.feedOptions = { ...options, intervals: readEmitIntervals() };
  }

  /** Throws, with a reason for the user, when nobody can serve it. */
  subscribeSocketToLiveBars({ id }: Connection, request: LiveBarsRequest): LiveBarsSource {
    const { feed, fallbackChain } = this.openFeed(request, 'socket-subscribe');
    const { connections } = feed.barsOf(request.barSize);
    connections.set(id, (connections.get(id) ?? 0) + 1);
    feed.stream.follow(feed);
    feed.repeatFailureTo(id, request.barSize);
    return { ...feed.stream.source, fallbackChain };
  }

  /** Takes back one of the connection's subscriptions, if it has any. */
  unsubscribeSocketFromLiveBars({ id }: Connection, request: LiveBarsRequest): void {
    const feed = this.feeds.get(normalizeSymbol(request.symbol));
    const bars = feed?.bars.get(request.barSize);
    const count = bars?.connections.get(id);
    if (!feed || !bars || !count) return;
    if (count > 1) bars.connections.set(id, count - 1);
    else bars.connections.delete(id);
    this.releaseUnwanted(feed, bars);
  }

  /** Takes back all subscriptions of a connection. */
  cleanupSocket({ id }: Connection): void {
    for (const feed of this.feeds.values()) {
      for (const bars of feed.bars.values()) {
        if (bars.connections.delete(id)) this.releaseUnwanted(feed, bars);
      }
    }
  }

  /** Hands over every bar at once, whether final or still forming. Throws as for a page. */
  subscribeInternalLiveBars(
    request: LiveBarsRequest,
    onBar: (event: LiveBarEvent) => void,
  ): InternalLiveBarSubscription {
    const { feed, fallbackChain } = this.openFeed(request, 'internal-subscribe');
    const bars = feed.barsOf(request.barSize);
    const listener = { onBar };
    bars.listeners.add(listener);
    feed.stream.follow(feed);
    return {
      ...feed.stream.source,
      fallbackChain,
      isActive: () => bars.listeners.has(listener),
      unsubscribe: () => {
        if (bars.listeners.delete(listener)) this.releaseUnwanted(feed, bars);
      },
    };
  }

  /** Starts all processes anew, with the settings and providers of now. Subscriptions stay. */
  refreshConfig(): void {
    const feeds = [...this.feeds.values()];
    if (feeds.length > 0) {
      const names = feeds.flatMap(({ symbol, bars }) =>
        [...bars.keys()].map((barSize) => `${symbol}/${barSize}`),
      );
      const what = `${names.length} live-bar subscription(s): ${names.join(', ')}`;
      reconcileLogger.info(`Re-evaluating providers for ${what}`);
    }
    for (const feed of feeds) feed.sendStatus('stopped');
    for (const { feed, error } of this.providers.restart(feeds)) {
      feed.sendStatus('error', { error }, null);
      this.forget(feed);
    }
  }

  /** For when a provider comes or goes without a change of the settings. */
  reconcileActiveProviders(): void {
    this.refreshConfig();
  }

  shutdown(): void {
    this.providers.stopAll();
    for (const feed of this.feeds.values()) {
      feed.sendStatus('stopped');
      this.forget(feed);
    }
  }

  /** The provider is chosen anew each time, and all who follow the symbol go along. */
  private openFeed(
    { symbol: name, barSize }: LiveBarsRequest,
    kind: 'socket-subscribe' | 'internal-subscribe',
  ): { feed: SymbolFeed; fallbackChain: MarketDataProviderId[] } {
    const symbol = normalizeSymbol(name);
    if (name && !symbol) throw new InvalidInputError(`"${name}" is not a symbol.`);
    if (!symbol || !barSize) {
      throw new InvalidInputError('Symbol and barSize are required for live subscription.');
    }
    if (barSizeToSeconds(barSize) === null) {
      throw new InvalidInputError(`Unsupported bar size: ${barSize}`);
    }
    let feed = this.feeds.get(symbol);
    const { provider, chain, errors } = this.providers.select(symbol, feed?.refusedBy);
    if (!provider) throw new AppError(describeRefusal(errors), { httpStatus: 503 });
    const [first] = chain;
    if (first && first !== provider.id) {
      const reasons = errors.join('; ') || 'higher-priority provider reported unavailable';
      selectLogger.warn(
        `${symbol} ${barSize} (${kind}): selected fallback provider '${provider.id}' instead of ` +
          `'${first}' (chain=${chain.join('>')}). Skipped because: ${reasons}`,
      );
    }

    const stream = this.providers.open(provider);
    if (feed) {
      this.providers.move(feed, stream, chain);
    } else {
      feed = new SymbolFeed(symbol, stream, this.feedOptions);
      this.feeds.set(symbol, feed);
    }
    feed.failedProviders.clear();
    return { feed, fallbackChain: chain };
  }

  private releaseUnwanted(feed: SymbolFeed, bars: BarFeed): void {
    if (bars.isWanted) return;
    bars.close();
    feed.bars.delete(bars.barSize);
    if (feed.bars.size > 0) return;
    this.feeds.delete(feed.symbol);
    this.providers.release(feed);
  }

  private forget(feed: SymbolFeed): void {
    for (const bars of feed.bars.values()) bars.close();
    this.feeds.delete(feed.symbol);
  }
}
