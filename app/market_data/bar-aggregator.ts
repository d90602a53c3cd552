import { barSizeToSeconds } from '../shared/bar-sizes';
import { findBarStart } from '../shared/bar-starts';
import type { BarAggregatorEvent, MarketBar } from '../shared/market-bars';

/**
 * Builds the bars of one symbol in one bar size out of shorter ones. There is no timer: an interval
 * is over when the first input of a later one arrives.
 */
export class RealtimeBarAggregator {
  private readonly seconds: number;
  /** The interval under construction. Replaced, never changed: its readers keep what they got. */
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
   * Answers the finished bar first, when this input begins a new one, and then the bar under
   * construction. A late input counts for the current interval, one that no bar covers for none.
   * Volumes are added up.
   */
  process(bar: MarketBar): BarAggregatorEvent[] {
    const startMs = findBarStart(Date.parse(bar.date), this.seconds, this.symbol);
    if (startMs === null) return [];
    const previous = this.current;
    if (previous && startMs <= this.startMs) {
      this.current = {
        // What this input doesn't carry, such as a bid, stays.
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
