/**
 * Incremental indicators: each bar returns the unrounded value so far. It is NaN until there are
 * enough bars, and unchanged by a bar without usable values. They are classes because closures take
 * three times as long, on thousands of bars at every price.
 */
import type { MarketBar } from '../../../shared/market-bars';

export interface RunningIndicator {
  add: (bar: MarketBar) => number;
}

/** Starts with the mean of the first values, then weights each new one with `weight`. */
class SmoothedAverage {
  private count = 0;
  private sum = 0;
  private average = NaN;

  constructor(
    private readonly period: number,
    private readonly weight: number,
  ) {}

  add(value: number): number {
    if (!Number.isFinite(value)) return this.average;
    this.count += 1;
    if (this.count > this.period) {
      this.average = value * this.weight + this.average * (1 - this.weight);
    } else {
      this.sum += value;
      if (this.count === this.period) this.average = this.sum / this.period;
    }
    return this.average;
  }
}

export class RunningEma implements RunningIndicator {
  private readonly average: SmoothedAverage;

  constructor(period: number) {
    this.average = new SmoothedAverage(period, 2 / (period + 1));
  }

  add({ close }: MarketBar): number {
    return this.average.add(close);
  }
}

/** Uses Wilder's averages of gains and losses. */
export class RunningRsi implements RunningIndicator {
  private readonly gains: SmoothedAverage;
  private readonly losses: SmoothedAverage;
  private previousClose = NaN;

  constructor(period: number) {
    this.gains = new SmoothedAverage(period, 1 / period);
    this.losses = new SmoothedAverage(period, 1 / period);
  }

  add({ close }: MarketBar): number {
    const change = close - this.previousClose;
    if (Number.isFinite(close)) this.previousClose = close;
    const gain = this.gains.add(Math.max(change, 0));
    const loss = this.losses.add(Math.max(-change, 0));
    return loss === 0 ? 100 : 100 - 100 / (1 + gain / loss);
  }
}

/** Wilder's average true range. */
export class RunningAtr implements RunningIndicator {
  private readonly ranges: SmoothedAverage;
  private previousClose = NaN;

  constructor(period: number) {
    this.ranges = new SmoothedAverage(period, 1 / period);
  }

  add({ high, low, close }: MarketBar): number {
    const rise = Math.abs(high - this.previousClose);
    const fall = Math.abs(low - this.previousClose);
    this.previousClose = close;
    return this.ranges.add(Math.max(high - low, rise, fall));
  }
}

/** Volume-weighted average of the typical price. */
export class RunningVwap implements RunningIndicator {
  private traded = 0;
  private volumes = 0;

  add({ high, low, close, volume }: MarketBar): number {
    if (Number.isFinite(volume) && volume > 0) {
      this.traded += ((high + low + close) / 3) * volume;
      this.volumes += volume;
    }
    return this.traded / this.volumes;
  }
}
