import type { EventConnection } from '../../platform/event-channel';
import { createLogger } from '../../platform/logger';
import { barSizeToSeconds } from '../../shared/bar-sizes';
import { AppError, InvalidInputError } from '../../shared/errors';
import type { LiveBarEvent, LiveBarsRequest, LiveBarsSource } from '../../shared/live-bars';
import type { MarketDataProviderId } from '../../shared/market-data-providers';
import { normalizeSymbol } from '../../shared/symbols';
import type { BarFeed } from './bar-feed';
import { readEmitIntervals } from './config';
import { describeUnavailable, ProviderSwitch, type ProviderSwitchOptions } from './provider-switch';
import { SymbolFeed, type SymbolFeedOptions } from './symbol-feed';

const selectLogger = createLogger('MarketData', 'ProviderSelect');
const reconcileLogger = createLogger('MarketData', 'Reconcile');

type StreamManagerOptions = ProviderSwitchOptions & Omit<SymbolFeedOptions, 'intervals'>;

/** A subscription inside the server. */
export interface InternalLiveBarSubscription extends LiveBarsSource {
  /** False after `unsubscribe`, and after a refresh that found no provider for the symbol. */
  isActive(): boolean;
  unsubscribe(): void;
}

type Connection = Pick<EventConnection, 'id'>;

/**
 * Manages the app's live prices. However many pages, strategies and bar sizes use a symbol, one
 * provider is subscribed once, and longer bars are aggregated from its data.
 */
export class MarketDataStreamManager {
  private readonly feeds = new Map<string, SymbolFeed>();
  private readonly providers: ProviderSwitch;
  private readonly feedOptions: SymbolFeedOptions;

  constructor(options: StreamManagerOptions) {
    this.providers = new ProviderSwitch(options);
    this.feedOptions = { ...options, intervals: readEmitIntervals() };
  }

  /** Throws with a message for the user if no provider can serve it. */
  subscribeSocketToLiveBars({ id }: Connection, request: LiveBarsRequest): LiveBarsSource {
    const { feed, fallbackChain } = this.openFeed(request, 'socket-subscribe');
    const { connections } = feed.openBarFeed(request.barSize);
    connections.set(id, (connections.get(id) ?? 0) + 1);
    feed.repeatStateTo(id, request.barSize);
    return { ...feed.stream.source, fallbackChain };
  }

  /** Removes one of the connection's subscriptions, if it has any. */
  unsubscribeSocketFromLiveBars({ id }: Connection, request: LiveBarsRequest): void {
    const feed = this.feeds.get(normalizeSymbol(request.symbol));
    const bars = feed?.bars.get(request.barSize);
    const count = bars?.connections.get(id);
    if (!feed || !bars || !count) return;
    if (count > 1) bars.connections.set(id, count - 1);
    else bars.connections.delete(id);
    this.releaseUnused(feed, bars);
  }

  /** Removes all subscriptions of a connection. */
  cleanupSocket({ id }: Connection): void {
    for (const feed of this.feeds.values()) {
      for (const bars of feed.bars.values()) {
        if (bars.connections.delete(id)) this.releaseUnused(feed, bars);
      }
    }
  }

  /**
   * Passes on every bar without throttling, final or partial. Throws like
   * `subscribeSocketToLiveBars`.
   */
  subscribeInternalLiveBars(
    request: LiveBarsRequest,
    onBar: (event: LiveBarEvent) => void,
  ): InternalLiveBarSubscription {
    const { feed, fallbackChain } = this.openFeed(request, 'internal-subscribe');
    const bars = feed.openBarFeed(request.barSize);
    const listener = { onBar };
    bars.listeners.add(listener);
    return {
      ...feed.stream.source,
      fallbackChain,
      isActive: () => bars.listeners.has(listener),
      unsubscribe: () => {
        if (bars.listeners.delete(listener)) this.releaseUnused(feed, bars);
      },
    };
  }

  /** Restarts all streams with the current settings and providers. Subscriptions are kept. */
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
      this.removeFeed(feed);
    }
  }

  /**
   * For when a provider becomes available or unavailable without a change of the settings. No symbol is
   * without prices meanwhile.
   */
  reconcileActiveProviders(): void {
    for (const feed of this.feeds.values()) this.providers.reconsider(feed);
  }

  shutdown(): void {
    this.providers.stopAll();
    for (const feed of this.feeds.values()) {
      feed.sendStatus('stopped');
      this.removeFeed(feed);
    }
  }

  /**
   * Selects the provider again for each subscription. Existing subscribers of the symbol move
   * along.
   */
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
    if (!provider) throw new AppError(describeUnavailable(errors), { httpStatus: 503 });
    if (provider.id !== chain[0]) {
      const reasons = errors.join('; ') || 'higher-priority provider reported unavailable';
      selectLogger.warn(
        `${symbol} ${barSize} (${kind}): selected fallback provider '${provider.id}' instead of ` +
          `'${chain[0]}' (chain=${chain.join('>')}). Skipped because: ${reasons}`,
      );
    }

    feed ??= new SymbolFeed(symbol, this.providers.open(provider), this.feedOptions);
    this.providers.assign(feed, provider, chain);
    this.feeds.set(symbol, feed);
    return { feed, fallbackChain: chain };
  }

  private releaseUnused(feed: SymbolFeed, bars: BarFeed): void {
    if (bars.hasSubscribers) return;
    bars.close();
    feed.bars.delete(bars.barSize);
    if (feed.bars.size > 0) return;
    this.feeds.delete(feed.symbol);
    this.providers.release(feed);
  }

  private removeFeed(feed: SymbolFeed): void {
    for (const bars of feed.bars.values()) bars.close();
    this.feeds.delete(feed.symbol);
  }
}
