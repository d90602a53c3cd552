import { barSizeToSeconds } from '../shared/bar-sizes';
import { findBarStart } from '../shared/bar-starts';
import type { BarAggregatorEvent, MarketBar } from '../shared/market-bars';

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
   * after the close for daily bars, is ignored. Volumes are added up.
   */
  process(bar: MarketBar): BarAggregatorEvent[] {
    const startMs = findBarStart(Date.parse(bar.date), this.seconds, this.symbol);
    if (startMs === null) return [];
    const previous = this.current;
    if (previous && startMs <= this.startMs) {
      this.current = {
        // Keeps fields that this input lacks, such as the bid.
        ...previous,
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
}
