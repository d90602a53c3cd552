/*
 * Produces historical bars and live ticks from a formula. Both build a bar maker for the symbol:
 * history calls it once per step between two times, and the stream once a second for each
 * subscribed symbol. History numbers its bars from 1970, whereas a subscription counts its own
 * ticks from 0, so the two read the price waves at different points. The stream keeps its
 * subscriptions and its timer in step: the first symbol starts the timer, and removing the last
 * one stops it.
 */
import { barSizeToSeconds, normalizeBarSize } from '../../shared/bar-sizes';
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import type { MarketBar } from '../../shared/market-bars';
import type {
  MarketDataCapability,
  MarketDataProviderSelfReport,
} from '../../shared/market-data-providers';
import { normalizeSymbol } from '../../shared/symbols';
import type { MarketDataProvider, RealtimeStream, RealtimeStreamHandlers } from '../types';
import { getMaxSimulatedBars } from './config';
import { reportOn } from './self-report';
import { createSimulatedBars } from './simulated-bars';

/** Generated market data for any symbol, always the same. No provider chain includes it. */
export class SimulationMarketDataProvider implements MarketDataProvider {
  readonly id = 'simulation';
  readonly label = 'Simulation';
  readonly capabilities: MarketDataCapability[] = ['realtime', 'historical', 'simulation'];
  readonly dataMode = 'simulation';
  readonly dataDelay = 0;

  health(): MarketDataProviderSelfReport {
    // Nothing is passed as missing, so the provider reports itself as available.
    return reportOn(this);
  }

  /** Returns continuous bars, also for nights and weekends. The request's times are read as UTC. */
  async getHistoricalBars(request: HistoricalBarsRequest): Promise<ProviderBarsPayload> {
    const { startDate = '', endDate = '', extendedHours = false } = request;
    // A time in the request wins over the session's default, and each of the two can be given
    // alone.
    const startTime = request.startTime ?? (extendedHours ? '04:00' : '09:30');
    const endTime = request.endTime ?? (extendedHours ? '20:00' : '16:00');
    const symbol = normalizeSymbol(request.symbol);
    // A bar size without a known length is treated as one minute.
    const lengthMs = (barSizeToSeconds(request.barSize) ?? 60) * 1000;
    const barAt = createSimulatedBars(symbol);

    // A date or time that can't be parsed gives NaN. Comparisons with NaN are false, so the loop
    // below doesn't run and the answer holds no bars.
    const end = Date.parse(`${endDate}T${endTime}Z`);
    const data: MarketBar[] = [];
    const maxBars = getMaxSimulatedBars();
    let time = Date.parse(`${startDate}T${startTime}Z`);
    // A bar that starts exactly at the end time is included. The limit keeps the earliest bars and
    // drops the later ones.
    for (; time <= end && data.length < maxBars; time += lengthMs) {
      // The index comes from the time itself, not from the position in the answer. For 1-minute
      // bars, 00:02 on 1 January 1970 is 120,000 / 60,000 = 2, so requests that overlap agree on
      // their common bars.
      data.push(barAt(Math.floor(time / lengthMs), time));
    }
    return {
      success: true,
      request: { ...request, symbol, barSize: normalizeBarSize(request.barSize), source: this.id },
      data,
      count: data.length,
      cache: { hits: 0, misses: 0, fetched: data.length, cacheStore: this.id },
      coverage: {
        firstBar: data[0]?.date ?? null,
        lastBar: data.at(-1)?.date ?? null,
        daysRequested: 1,
        daysReturned: data.length > 0 ? 1 : 0,
      },
      warnings: [],
      timestamp: new Date().toISOString(),
    };
  }

  createRealtimeStream({ onMessage }: RealtimeStreamHandlers): RealtimeStream {
    return new SimulationRealtimeStream(onMessage);
  }
}

/** Emits one tick per second for each symbol. */
class SimulationRealtimeStream implements RealtimeStream {
  /**
   * Keyed by the normalized symbol. The index counts the ticks sent since the subscription.
   */
  private readonly symbols = new Map<string, { index: number; barAt: BarMaker }>();
  /**
   * Null exactly while the stream is stopped; isRunning() relies on this.
   */
  private timer: NodeJS.Timeout | null = null;

  constructor(private readonly onMessage: RealtimeStreamHandlers['onMessage']) {}

  isRunning(): boolean {
    return this.timer !== null;
  }

  start(): void {
    // An existing timer is kept, so a second symbol doesn't double the ticks. unref() lets Node
    // exit while the timer is active.
    this.timer ??= setInterval(() => this.tick(), 1000).unref();
  }

  subscribe(name: string): void {
    const symbol = normalizeSymbol(name);
    if (!symbol) return;
    // Subscribing to the same symbol again replaces its entry, so its ticks count from 0 again.
    this.symbols.set(symbol, { index: 0, barAt: createSimulatedBars(symbol) });
    this.onMessage({ type: 'subscribed', symbol });
    this.start();
  }

  unsubscribe(name: string): void {
    const symbol = normalizeSymbol(name);
    // An unknown symbol ends here, without a message and without stopping a timer that was started
    // with no symbols.
    if (!this.symbols.delete(symbol)) return;
    this.onMessage({ type: 'unsubscribed', symbol });
    if (this.symbols.size === 0) this.stop();
  }

  stop(): void {
    if (this.timer) clearInterval(this.timer);
    this.timer = null;
    // Subscriptions don't survive a stop: after a new start(), nothing is sent until a symbol is
    // subscribed.
    this.symbols.clear();
  }

  private tick(): void {
    for (const [symbol, state] of this.symbols) {
      // Raised before use, so the first tick shows bar 1. The bar's date is the current time,
      // while its prices depend on the index.
      state.index += 1;
      const bar = state.barAt(state.index, Date.now());
      this.onMessage({ type: 'tick', symbol, ...bar, last_price: bar.close, aggregateBar: true });
    }
  }
}

type BarMaker = ReturnType<typeof createSimulatedBars>;
