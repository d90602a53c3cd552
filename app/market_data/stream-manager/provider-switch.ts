import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { MarketDataProviderId, RealtimeSelection } from '../../shared/market-data-providers';
import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';
import type {
  MarketDataProvider,
  RealtimeProviderSelector,
  RealtimeStreamMessage,
  StreamExitEvent,
} from '../types';
import { ProviderStream, type ProviderStreamEvents } from './provider-stream';
import type { SymbolFeed } from './symbol-feed';

const logger = createLogger('MarketData', 'Stream');
const fallbackLogger = createLogger('MarketData', 'Fallback');

export interface ProviderSwitchOptions {
  router: Pick<RealtimeProviderSelector, 'selectRealtimeProvider'>;
  /** The provider itself has failed, whatever the symbol. */
  onConnectionError: (provider: MarketDataProvider, message: string) => void;
  /** The provider sends data. */
  onConnectionClear: (provider: MarketDataProvider) => void;
}

type Selection = RealtimeSelection<MarketDataProvider>;

/** Assigns a provider to each symbol, and fails over to the next one. */
export class ProviderSwitch {
  private readonly streams = new Map<MarketDataProviderId, ProviderStream>();
  private readonly events: ProviderStreamEvents = {
    onMessage: (stream, message) => this.handleMessage(stream, message),
    onError: (stream, error) => this.handleError(stream, error),
    onExit: (stream, exit) => this.handleExit(stream, exit),
  };

  constructor(private readonly options: ProviderSwitchOptions) {}

  /** A provider that recently refused the symbol is selected only if no other can serve it. */
  select(symbol: string, refusedBy: MarketDataProviderId[] = []): Selection {
    const selection = this.selectWithout(refusedBy, symbol);
    return selection.provider ? selection : this.selectWithout([], symbol);
  }

  /** Returns the provider's running stream. */
  open(provider: MarketDataProvider): ProviderStream {
    const stream = this.streams.get(provider.id) ?? new ProviderStream(provider, this.events);
    stream.start();
    this.streams.set(provider.id, stream);
    return stream;
  }

  /**
   * Asks the provider that would be selected now, beside the one that serves the symbol. It takes over
   * with its first price.
   */
  reconsider(feed: SymbolFeed): void {
    const { provider } = this.select(feed.symbol, feed.refusedBy);
    if (provider && provider.id !== feed.stream.provider.id) this.open(provider).addFeed(feed);
  }

  /** Makes a provider serve the symbol. */
  assign(
    feed: SymbolFeed,
    provider: MarketDataProvider,
    fallbackChain: MarketDataProviderId[],
  ): void {
    const [from, to] = [feed.stream, this.open(provider)];
    if (from !== to) {
      feed.stream = to;
      feed.changeSource();
      // Pages ignore data from another provider until a status names it as the fallback.
      const fallbackFrom = from.provider.id;
      if (fallbackFrom !== provider.id) {
        feed.sendStatus('connecting', { fallbackFrom, fallbackChain });
      }
      // The next price of a stalled one tells that it can serve the symbol again.
      if (!feed.isStalledAt(fallbackFrom)) this.drop(feed, from);
    }
    to.addFeed(feed);
  }

  /** Unsubscribes a symbol that has no subscribers any more. */
  release(feed: SymbolFeed): void {
    for (const stream of [...this.streams.values()]) {
      if (stream.find(feed.symbol)) this.drop(feed, stream);
    }
  }

  stopAll(): void {
    for (const stream of this.streams.values()) stream.stop();
    this.streams.clear();
  }

  /**
   * Restarts all processes and selects a provider for each symbol again. Returns the symbols
   * without one.
   */
  restart(feeds: SymbolFeed[]): { feed: SymbolFeed; error: string }[] {
    this.stopAll();
    const lost = [];
    for (const feed of feeds) {
      feed.clearRefusals();
      const { provider, chain, errors } = this.select(feed.symbol);
      if (provider) this.assign(feed, provider, chain);
      else lost.push({ feed, error: describeUnavailable(errors) });
    }
    return lost;
  }

  private selectWithout(excludeProviders: MarketDataProviderId[], symbol: string): Selection {
    return this.options.router.selectRealtimeProvider({ symbol, excludeProviders });
  }

  private drop(feed: SymbolFeed, stream: ProviderStream): void {
    stream.removeFeed(feed);
    if (stream.hasFeeds) return;
    stream.stop();
    const { id } = stream.provider;
    if (this.streams.get(id) === stream) this.streams.delete(id);
  }

  private handleMessage(stream: ProviderStream, message: RealtimeStreamMessage): void {
    const { provider } = stream;
    const symbol = normalizeSymbol(message.symbol);
    const feed = stream.find(symbol);
    const isServing = feed?.stream === stream;
    if (message.type === 'error' || message.type === 'stalled') {
      const isStalled = message.type === 'stalled';
      feed?.recordRefusal(provider.id, { isStalled });
      // It only waited for a price that won't come.
      if (feed && !isServing && !isStalled) this.drop(feed, stream);
      const text = readText(message.message) || 'Market data provider error.';
      this.handleError(stream, text, symbol);
      return;
    }
    // The symbol has moved to another provider, or has no subscribers any more.
    if (!feed) return;
    if (message.type === 'subscribed') {
      this.options.onConnectionClear(provider);
      if (isServing) feed.sendStatus('streaming');
    } else if (message.type === 'unsubscribed') {
      if (isServing) feed.sendStatus('idle');
    } else if (isServing || this.takeOver(feed, stream)) {
      const isPrice =
        message.type === 'tick' ? feed.handleTick(message) : feed.handleBar(message, 'bar');
      if (isPrice) this.options.onConnectionClear(provider);
    }
  }

  /** Moves a symbol to a stream that has its prices now, unless another provider is preferred. */
  private takeOver(feed: SymbolFeed, stream: ProviderStream): boolean {
    const { id } = stream.provider;
    feed.clearRefusal(id);
    this.options.onConnectionClear(stream.provider);
    const { provider, chain } = this.select(feed.symbol, feed.refusedBy);
    if (provider?.id !== id) {
      this.drop(feed, stream);
      return false;
    }
    fallbackLogger.info(`${feed.symbol}: '${id}' has prices`);
    this.assign(feed, provider, chain);
    feed.clearRefusals();
    // The preferred provider was lost, maybe a while ago, and the pages lack bars since then.
    if (id !== chain[0]) feed.sendStatus('streaming');
    return true;
  }

  /** The stream may still be running. An error that names a symbol affects only that symbol. */
  private handleError(stream: ProviderStream, error: unknown, symbol = ''): void {
    const feeds = stream.feeds.filter((feed) => !symbol || feed.symbol === symbol);
    if (symbol && feeds.length === 0) return;
    const { provider } = stream;
    const message = errorMessage(error, 'Market data stream error.');
    const about = symbol && ` for ${symbol}`;
    logger.warn(`Provider '${provider.id}' stream error${about}: ${message}`);
    if (!symbol) this.options.onConnectionError(provider, message);
    for (const feed of this.failOver(feeds, message)) feed.sendStatus('error', { error: message });
  }

  private handleExit(stream: ProviderStream, { code, signal, reason }: StreamExitEvent): void {
    const { provider, feeds } = stream;
    const symbols = feeds.map(({ symbol }) => symbol).join(',') || 'none';
    const how = reason ?? `code=${code}, signal=${signal}`;
    logger.warn(`Provider '${provider.id}' stream exited (${how}); symbols=${symbols}`);
    stream.scheduleRestart();
    if (feeds.length === 0) return;
    const what = code === 0 ? 'stopped' : 'lost connection';
    const message = reason ?? `${provider.label} live feed ${what}. Reconnecting automatically.`;
    this.options.onConnectionError(provider, message);
    for (const feed of this.failOver(feeds, message)) {
      if (reason) feed.sendStatus('error', { error: reason });
      else feed.sendStatus('stopped');
    }
  }

  /** Returns the symbols that no other provider can serve. */
  private failOver(feeds: SymbolFeed[], reason: string): SymbolFeed[] {
    return feeds.filter((feed) => !this.moveToNext(feed, reason));
  }

  private moveToNext(feed: SymbolFeed, reason: string): boolean {
    const from = feed.stream.provider.id;
    const { symbol, refusedBy } = feed;
    const excluded = [...new Set([from, ...refusedBy])];
    const { provider, chain } = this.selectWithout(excluded, symbol);
    const details = `(reason: ${reason}); excluded=${excluded.join(',')}`;
    if (!provider) {
      fallbackLogger.warn(`${symbol}: no alternative provider after '${from}' failed ${details}`);
      return false;
    }
    fallbackLogger.warn(`${symbol}: switching '${from}' -> '${provider.id}' ${details}`);
    this.assign(feed, provider, chain);
    return true;
  }
}

/** Why no provider can serve a symbol, as a message for the user. */
export function describeUnavailable(errors: string[]): string {
  return errors.join('; ') || 'No realtime market data provider is available.';
}
