import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { LiveBarStatus, LiveBarStatusEvent, MarketPriceEvent } from '../../shared/live-bars';
import type { MarketDataProviderId, MarketDataSource } from '../../shared/market-data-providers';
import { normalizeBar, normalizeTick } from '../normalizers';
import type { RealtimeStreamMessage } from '../types';
import { BarFeed, type BarFeedOptions } from './bar-feed';
import type { ProviderStream } from './provider-stream';

const logger = createLogger('MarketDataStreamManager');

export interface SymbolFeedOptions extends BarFeedOptions {
  /** Hears every price, throttled or not. */
  onMarketPrice: (event: MarketPriceEvent) => void;
}

/** How long a provider isn't asked again for a symbol that it has refused. */
const REFUSED_MS = 5 * 60_000;

/** Everything live about one symbol: who delivers it, and all who follow it. */
export class SymbolFeed {
  /** By bar size, exactly as subscribed. */
  readonly bars = new Map<string, BarFeed>();
  /** Those that failed since somebody last subscribed. */
  readonly failedProviders = new Set<MarketDataProviderId>();
  private readonly refusals = new Map<MarketDataProviderId, number>();
  private previousClose: number | null = null;
  /** The error that was reported last, unless a price or another status has followed it. */
  private failure: Omit<LiveBarStatusEvent, 'barSize'> | null = null;

  constructor(
    readonly symbol: string,
    /** The one provider whose data counts. */
    public stream: ProviderStream,
    private readonly options: SymbolFeedOptions,
  ) {}

  barsOf(barSize: string): BarFeed {
    const bars = this.bars.get(barSize) ?? new BarFeed(this.symbol, barSize, this.options);
    this.bars.set(barSize, bars);
    return bars;
  }

  sendStatus(
    status: LiveBarStatus,
    details: Pick<LiveBarStatusEvent, 'error' | 'fallbackFrom' | 'fallbackChain'> = {},
    source: MarketDataSource | null = this.stream.source,
  ): void {
    const event = { symbol: this.symbol, status, ...source, ...details };
    this.failure = status === 'error' ? event : null;
    for (const bars of this.bars.values()) {
      bars.send('live-bar-status', { ...event, barSize: bars.barSize });
    }
  }

  /** A provider reports an outage once. Who subscribes later would take it for a quiet market. */
  repeatFailureTo(connectionId: string, barSize: string): void {
    if (!this.failure) return;
    this.options.io.to(connectionId).emit('live-bar-status', { ...this.failure, barSize });
  }

  /** The provider works, but doesn't serve this symbol. */
  noteRefusal(provider: MarketDataProviderId): void {
    this.refusals.set(provider, performance.now());
  }

  get refusedBy(): MarketDataProviderId[] {
    const since = performance.now() - REFUSED_MS;
    return [...this.refusals].filter(([, at]) => at > since).map(([provider]) => provider);
  }

  /** All providers begin anew. */
  forgetFailures(): void {
    this.failedProviders.clear();
    this.refusals.clear();
  }

  /** What comes next is from another process, and maybe from another provider. */
  changeSource(): void {
    this.failure = null;
    for (const bars of this.bars.values()) bars.changeSource();
  }

  /** False when there is no price in it. */
  takeTick(message: RealtimeStreamMessage): boolean {
    const tick = normalizeTick(message);
    if (!tick) return false;
    this.failure = null;
    const { symbol, stream } = this;
    this.previousClose = tick.prevClose ?? this.previousClose;
    tick.prevClose = this.previousClose;
    this.tellPrice(tick.last_price, tick.date, 'tick');
    const aggregateBar = Boolean(message.aggregateBar);
    for (const bars of this.bars.values()) {
      const { barSize } = bars;
      bars.sendTick({ symbol, barSize, ...stream.source, aggregateBar, tick });
    }
    if (aggregateBar) this.takeBar(message, 'tick');
    return true;
  }

  /** False when it isn't a whole bar. */
  takeBar(message: RealtimeStreamMessage, origin: MarketPriceEvent['source']): boolean {
    const bar = normalizeBar(message);
    if (!bar) return false;
    this.failure = null;
    const { symbol, stream } = this;
    const prevClose = bar.prevClose ?? this.previousClose;
    this.previousClose = prevClose;
    if (origin === 'bar') this.tellPrice(bar.close, bar.date, origin);
    for (const bars of this.bars.values()) {
      const { barSize } = bars;
      for (const built of bars.build(bar)) {
        const event = {
          symbol,
          barSize,
          ...stream.source,
          bar: prevClose === null ? built.bar : { ...built.bar, prevClose },
          isFinal: built.isFinal,
        };
        bars.sendBar(event, origin === 'tick');
      }
    }
    return true;
  }

  private tellPrice(price: number, timestamp: string, source: MarketPriceEvent['source']): void {
    const { symbol, previousClose, stream, options } = this;
    try {
      options.onMarketPrice({
        symbol,
        price,
        timestamp,
        previousClose,
        ...stream.source,
        source,
      });
    } catch (error) {
      // It would count as a fault of the provider.
      logger.warn('Market price hook failed:', errorMessage(error, 'unknown reason'));
    }
  }
}
