import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { MarketDataSource } from '../../shared/market-data-providers';
import type {
  MarketDataProvider,
  RealtimeStream,
  RealtimeStreamMessage,
  StreamExitEvent,
} from '../types';
import type { SymbolFeed } from './symbol-feed';

const logger = createLogger('MarketData', 'Stream');

/** All providers are subscribed with 5-second bars, from which longer ones are aggregated. */
export const BASE_BAR_SECONDS = 5;
const RESTART_DELAY_MS = 5_000;

export interface ProviderStreamEvents {
  onMessage(stream: ProviderStream, message: RealtimeStreamMessage): void;
  onError(stream: ProviderStream, error: unknown): void;
  onExit(stream: ProviderStream, exit: StreamExitEvent): void;
}

/** The live stream of one provider, for all symbols that it serves. */
export class ProviderStream {
  readonly source: MarketDataSource;
  private readonly feedsBySymbol = new Map<string, SymbolFeed>();
  /** A new object at each start, so that late events of the previous one can be ignored. */
  private stream: RealtimeStream | null = null;
  private restartTimer: NodeJS.Timeout | null = null;

  constructor(
    readonly provider: MarketDataProvider,
    private readonly events: ProviderStreamEvents,
  ) {
    const { id, label, dataMode, dataDelay } = provider;
    this.source = { provider: id, providerLabel: label, dataMode, dataDelay };
  }

  /** Those that it serves. Another provider serves the others until this one has their prices. */
  get feeds(): SymbolFeed[] {
    return [...this.feedsBySymbol.values()].filter(({ stream }) => stream === this);
  }

  get hasFeeds(): boolean {
    return this.feedsBySymbol.size > 0;
  }

  find(symbol: string): SymbolFeed | undefined {
    return this.feedsBySymbol.get(symbol);
  }

  /** Starts with all its symbols, unless it is running. */
  start(): void {
    if (this.stream?.isRunning()) return;
    const stream = this.createStream();
    stream.start();
    this.stream = stream;
    this.cancelRestart();
    for (const feed of this.feedsBySymbol.values()) this.subscribe(feed);
  }

  scheduleRestart(): void {
    if (!this.hasFeeds) return;
    this.restartTimer ??= setTimeout(() => {
      this.restartTimer = null;
      this.start();
    }, RESTART_DELAY_MS).unref();
  }

  addFeed(feed: SymbolFeed): void {
    if (this.feedsBySymbol.has(feed.symbol)) return;
    this.feedsBySymbol.set(feed.symbol, feed);
    if (this.stream) this.subscribe(feed);
  }

  removeFeed({ symbol }: SymbolFeed): void {
    this.feedsBySymbol.delete(symbol);
    this.stream?.unsubscribe(symbol);
  }

  stop(): void {
    this.cancelRestart();
    const { stream } = this;
    this.stream = null;
    stream?.stop();
  }

  private subscribe(feed: SymbolFeed): void {
    if (feed.stream === this) feed.changeSource();
    try {
      this.stream?.subscribe(feed.symbol, String(BASE_BAR_SECONDS));
    } catch (error) {
      // The process is ending. The handler of its exit takes care of all its symbols.
      const reason = errorMessage(error, 'unknown reason');
      logger.warn(`Provider '${this.provider.id}' takes no more symbols: ${reason}`);
    }
  }

  private cancelRestart(): void {
    if (this.restartTimer) clearTimeout(this.restartTimer);
    this.restartTimer = null;
  }

  private createStream(): RealtimeStream {
    const { provider, events } = this;
    const isCurrent = () => this.stream === stream;
    const stream = provider.createRealtimeStream?.({
      onMessage: (message) => {
        if (isCurrent()) events.onMessage(this, message);
      },
      onError: (error) => {
        if (isCurrent()) events.onError(this, error);
        else logger.info(`Ignoring error from replaced '${provider.id}' stream: ${error.message}`);
      },
      onExit: (exit) => {
        if (isCurrent()) {
          this.stream = null;
          events.onExit(this, exit);
        } else {
          const how = `code=${exit.code}, signal=${exit.signal}`;
          logger.info(`Ignoring exit of replaced '${provider.id}' stream (${how})`);
        }
      },
    });
    if (!stream) throw new Error(`${provider.label} has no live data.`);
    return stream;
  }
}
