import { barSizeToSeconds } from '../shared/bar-sizes';
import { findBarStart } from '../shared/bar-starts';
import type { BarAggregatorEvent, MarketBar } from '../shared/market-bars';

/** A trade that arrived before the short bar that contains it. */
export interface NewerTrade {
  price: number;
  /** Milliseconds since 1970. */
  time: number;
}

/**
 * Aggregates the bars of one symbol into a longer bar size. There is no timer: a bar becomes final
 * when the first input of a later one arrives.
 */
export class RealtimeBarAggregator {
  private readonly seconds: number;
  /** The bar in progress. Replaced, never mutated, because callers keep references to it. */
  private current: MarketBar | null = null;
  private startMs = -Infinity;

  constructor(
    private readonly symbol: string,
    barSize: string,
  ) {
    const seconds = barSizeToSeconds(barSize);
    if (seconds === null) throw new Error(`Unsupported bar size: ${barSize}`);
    this.seconds = seconds;
  }

  /**
   * Returns the finished bar first, if this input starts a new one, then the bar in progress. A
   * late input is merged into the bar in progress. An input that no bar covers, such as a trade
   * after the close for daily bars, is ignored. Volumes are added up. Quote fields such as the
   * day's change are those of the newest input: older ones may come from another provider.
   */
  process(bar: MarketBar): BarAggregatorEvent[] {
    const startMs = findBarStart(Date.parse(bar.date), this.seconds, this.symbol);
    if (startMs === null) return [];
    const previous = this.current;
    if (previous && startMs <= this.startMs) {
      this.current = {
        ...bar,
        date: previous.date,
        open: previous.open,
        high: Math.max(previous.high, bar.high),
        low: Math.min(previous.low, bar.low),
        volume: previous.volume + bar.volume,
      };
      return [{ bar: this.current, isFinal: false }];
    }
    this.startMs = startMs;
    this.current = { ...bar, date: new Date(startMs).toISOString() };
    const started = { bar: this.current, isFinal: false };
    return previous ? [{ bar: previous, isFinal: true }, started] : [started];
  }

  /**
   * Returns the bar in progress with the price of a newer trade, if it covers that trade's time. Its
   * volume follows with the short bar.
   */
  withTrade({ price, time }: NewerTrade): MarketBar | null {
    const { current } = this;
    if (!current || findBarStart(time, this.seconds, this.symbol) !== this.startMs) return current;
    const [high, low] = [Math.max(current.high, price), Math.min(current.low, price)];
    return { ...current, high, low, close: price };
  }
}
