import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { LiveBarStatus, LiveBarStatusEvent, MarketPriceEvent } from '../../shared/live-bars';
import type { MarketBar, MarketTick } from '../../shared/market-bars';
import type { MarketDataProviderId, MarketDataSource } from '../../shared/market-data-providers';
import { isCryptoPair } from '../../shared/symbols';
import type { NewerTrade } from '../bar-aggregator';
import { normalizeBar, normalizeTick } from '../normalizers';
import type { HistoricalBarsSource, RealtimeStreamMessage } from '../types';
import { BarFeed, type BarFeedOptions } from './bar-feed';
import { CryptoDay } from './crypto-day';
import { BASE_BAR_SECONDS, type ProviderStream } from './provider-stream';

const logger = createLogger('MarketDataStreamManager');

export interface SymbolFeedOptions extends BarFeedOptions {
  router: HistoricalBarsSource;
  /** Called for every price, without throttling. */
  onMarketPrice: (event: MarketPriceEvent) => void;
}

/** How long a provider that refused a symbol is avoided for it. */
const REFUSED_MS = 5 * 60_000;

/** The live data of one symbol: its provider and all subscribers. */
export class SymbolFeed {
  /** By bar size, as written in the subscription. */
  readonly bars = new Map<string, BarFeed>();
  /** Providers that don't serve the symbol, and until when. */
  private readonly refusals = new Map<MarketDataProviderId, number>();
  private readonly cryptoDay: CryptoDay | null;
  private previousClose: number | null = null;
  private lastTick: MarketTick | null = null;
  /** Whether prices arrive, as last reported. Null until the provider answers. */
  private health: Omit<LiveBarStatusEvent, 'barSize'> | null = null;
  /** Until the pages are told that an outage has ended. They read its bars then. */
  private isInterrupted = false;

  constructor(
    readonly symbol: string,
    /** The only stream whose data is used. */
    public stream: ProviderStream,
    private readonly options: SymbolFeedOptions,
  ) {
    this.cryptoDay = isCryptoPair(symbol) ? new CryptoDay(symbol, options.router) : null;
  }

  openBarFeed(barSize: string): BarFeed {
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
    this.health = status === 'error' || status === 'streaming' ? event : null;
    if (status !== 'connecting') this.isInterrupted = status !== 'streaming';
    for (const bars of this.bars.values()) {
      bars.send('live-bar-status', { ...event, barSize: bars.barSize });
    }
  }

  /**
   * Tells a new subscriber what the others know. It couldn't tell an outage from a quiet market
   * otherwise, as providers report each outage and its end once, and would show an old price until
   * the next trade.
   */
  repeatStateTo(connectionId: string, barSize: string): void {
    const { symbol, stream, health, lastTick: tick } = this;
    const page = this.options.io.to(connectionId);
    if (tick) {
      page.emit('live-tick', { symbol, barSize, ...stream.source, aggregateBar: false, tick });
    }
    // Last, because a price tells the page that the provider works.
    if (health) page.emit('live-bar-status', { ...health, barSize });
  }

  private markStreaming(): void {
    if (this.health?.status === 'streaming') return;
    const { source, provider } = this.stream;
    if (this.isInterrupted) this.sendStatus('streaming');
    else this.health = { symbol: this.symbol, status: 'streaming', ...source };
    this.clearRefusal(provider.id);
  }

  /** The provider works, but doesn't serve this symbol. If it is stalled, its next price ends that. */
  recordRefusal(provider: MarketDataProviderId, { isStalled }: { isStalled: boolean }): void {
    this.refusals.set(provider, isStalled ? Infinity : performance.now() + REFUSED_MS);
  }

  clearRefusal(provider: MarketDataProviderId): void {
    this.refusals.delete(provider);
  }

  isStalledAt(provider: MarketDataProviderId): boolean {
    return this.refusals.get(provider) === Infinity;
  }

  get refusedBy(): MarketDataProviderId[] {
    const now = performance.now();
    return [...this.refusals].filter(([, until]) => until > now).map(([provider]) => provider);
  }

  /** Lets all providers be asked again. */
  clearRefusals(): void {
    this.refusals.clear();
  }

  /** Call this when the next data comes from another process or provider. */
  changeSource(): void {
    this.health = null;
    this.lastTick = null;
    for (const bars of this.bars.values()) bars.changeSource();
  }

  /** Returns false if the message has no price. */
  handleTick(message: RealtimeStreamMessage): boolean {
    const tick = normalizeTick(message);
    if (!tick) return false;
    this.markStreaming();
    const { symbol, stream } = this;
    this.updatePreviousClose(tick);
    tick.prevClose = this.previousClose;
    this.lastTick = tick;
    this.emitPrice(tick.last_price, tick.date, 'tick');
    const aggregateBar = Boolean(message.aggregateBar);
    for (const bars of this.bars.values()) {
      const { barSize } = bars;
      bars.sendTick({ symbol, barSize, ...stream.source, aggregateBar, tick });
    }
    if (aggregateBar) this.handleBar(message, 'tick');
    return true;
  }

  /** Returns false if the message isn't a complete bar. */
  handleBar(message: RealtimeStreamMessage, origin: MarketPriceEvent['source']): boolean {
    const bar = normalizeBar(message);
    if (!bar) return false;
    this.markStreaming();
    const { symbol, stream } = this;
    this.updatePreviousClose(bar);
    const prevClose = this.previousClose;
    const newerTrade = origin === 'bar' ? this.findTradeAfter(bar) : null;
    if (origin === 'bar' && !newerTrade) this.emitPrice(bar.close, bar.date, origin);
    for (const bars of this.bars.values()) {
      const { barSize } = bars;
      for (const built of bars.addBar(bar, newerTrade)) {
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

  private updatePreviousClose(quote: MarketTick | MarketBar): void {
    if (this.cryptoDay) {
      this.previousClose = this.cryptoDay.findStart(quote.close, quote.date);
      for (const figure of ['prevClose', 'change', 'changePercent', 'dayVolume'] as const) {
        delete quote[figure];
      }
    } else {
      this.previousClose = quote.prevClose ?? this.previousClose;
    }
  }

  /** A 5-second bar arrives after its end, so a newer trade may already be known. */
  private findTradeAfter({ date }: MarketBar): NewerTrade | null {
    if (!this.lastTick) return null;
    const end = Date.parse(date) + BASE_BAR_SECONDS * 1000;
    const time = Date.parse(this.lastTick.date);
    return time >= end ? { price: this.lastTick.last_price, time } : null;
  }

  private emitPrice(price: number, timestamp: string, source: MarketPriceEvent['source']): void {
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
      // Otherwise it would count as a provider failure.
      logger.warn('Market price hook failed:', errorMessage(error, 'unknown reason'));
    }
  }
}
