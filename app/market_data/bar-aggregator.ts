import { barSizeToSeconds } from '../shared/bar-sizes';
import type { BarAggregatorEvent, MarketBar } from '../shared/market-bars';

/**
 * Builds the bars of one symbol in one bar size out of shorter ones. Intervals begin at whole
 * multiples of their length since 1970 in UTC, so a day begins in the evening in New York. There
 * is no timer: an interval is over when the first input of a later one arrives.
 */
export class RealtimeBarAggregator {
  private readonly lengthMs: number;
  /** The interval under construction. Replaced, never changed: its readers keep what they got. */
  private current: MarketBar | null = null;
  private startMs = -Infinity;

  constructor(readonly barSize: string) {
    const seconds = barSizeToSeconds(barSize);
    if (seconds === null) throw new Error(`Unsupported bar size: ${barSize}`);
    this.lengthMs = seconds * 1000;
  }

  /**
   * Answers the finished bar first, when this input begins a new one, and then the bar under
   * construction. A late input counts for the current interval. Volumes are added up.
   */
  process(bar: MarketBar): BarAggregatorEvent[] {
    const startMs = Math.floor(Date.parse(bar.date) / this.lengthMs) * this.lengthMs;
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
