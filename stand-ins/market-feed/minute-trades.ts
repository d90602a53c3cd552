import type { Instrument } from './instruments';
import type { DayPath } from './price-path';
import { bell, mix, uniform } from './random';
import { shapeWalk, walkBetween } from './walk';

export const minuteMs = 60_000;
const momentsPerMinute = 16;
/** Approximate trades per minute of liquid instruments, enough for four new quotes a second. */
const liveliness = 500;
const thinDailyVolume = 100_000;
const momentShape = shapeWalk(new Array<number>(momentsPerMinute).fill(1));

export interface PriceBar {
  startsAt: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
}

/** Tick size: a cent, or a hundredth of one below a dollar. */
export function priceStep(price: number): number {
  return price < 1 ? 0.0001 : 0.01;
}

export function roundPrice(price: number): number {
  const steps = price < 1 ? 10_000 : 100;
  return Math.round(price * steps) / steps;
}

/**
 * The trades of one minute, spread evenly over it. Both bars and live quotes are built from them,
 * so they always match.
 */
export class MinuteTrades {
  readonly startsAt: number;
  readonly count: number;
  /** Number of units in each trade. */
  readonly size: number;
  private readonly key: number;
  private walked?: Float64Array;

  constructor(
    { seed, dailyVolume }: Instrument,
    private readonly path: DayPath,
    readonly minute: number,
  ) {
    this.startsAt = path.startsAt + minute * minuteMs;
    this.key = mix(seed, path.startsAt / 1000, minute);
    const mean = path.volumes[minute]!;
    const ordinarySize = 40 + Math.floor(100 * uniform(this.key, 1));
    const isThin = dailyVolume < thinDailyVolume;
    this.size = isThin ? ordinarySize : Math.min(ordinarySize, Math.ceil(mean / liveliness));
    const volume = mean * Math.exp(bell(mix(this.key, 2)) / 2);
    this.count = volume && Math.floor(volume / this.size + uniform(this.key, 3));
  }

  get volume(): number {
    return this.count * this.size;
  }

  timeOf(trade: number): number {
    return this.startsAt + Math.floor(((trade + 0.5) / this.count) * minuteMs);
  }

  priceOf(trade: number): number {
    const position = ((trade + 0.5) / this.count) * momentsPerMinute;
    const moment = Math.floor(position);
    const before = this.levels[moment]!;
    const level = before + (this.levels[moment + 1]! - before) * (position - moment);
    return roundPrice(Math.exp(level));
  }

  /** Number of trades up to that time. */
  countUntil(instant: number): number {
    const passed = (instant - this.startsAt) / minuteMs;
    return Math.max(0, Math.min(this.count, Math.floor(passed * this.count + 0.5)));
  }

  /**
   * True if no price of this minute can be outside the range. Much cheaper than computing the bar.
   */
  staysWithin(low: number, high: number): boolean {
    const { levels, deviations } = this.path;
    const [start, end] = [levels[this.minute]!, levels[this.minute + 1]!];
    // A random walk with fixed ends goes this far beyond them once in 60 million minutes.
    const reach = 3 * Math.abs(deviations[this.minute]!);
    return (
      Math.exp(Math.max(start, end) + reach) < high && Math.exp(Math.min(start, end) - reach) > low
    );
  }

  /** The bar of the first trades, or null without any. */
  bar(done = this.count): PriceBar | null {
    if (done === 0) return null;
    const open = this.priceOf(0);
    const close = this.priceOf(done - 1);
    let [high, low] = [Math.max(open, close), Math.min(open, close)];
    if (this.count <= momentsPerMinute) {
      for (let trade = 1; trade < done; trade++) {
        high = Math.max(high, this.priceOf(trade));
        low = Math.min(low, this.priceOf(trade));
      }
    } else {
      // Between two known points, the price can't leave their range.
      const last = Math.floor(((done - 0.5) / this.count) * momentsPerMinute);
      let [highest, lowest] = [-Infinity, Infinity];
      for (let moment = 1; moment <= last; moment++) {
        highest = Math.max(highest, this.levels[moment]!);
        lowest = Math.min(lowest, this.levels[moment]!);
      }
      high = Math.max(high, roundPrice(Math.exp(highest)));
      low = Math.min(low, roundPrice(Math.exp(lowest)));
    }
    return { startsAt: this.startsAt, open, high, low, close, volume: done * this.size };
  }

  /** Logarithms of the price at 17 points, with linear interpolation between them. */
  private get levels(): Float64Array {
    const { levels, deviations } = this.path;
    return (this.walked ??= walkBetween(
      this.key,
      levels[this.minute]!,
      levels[this.minute + 1]!,
      deviations[this.minute]!,
      momentShape,
    ));
  }
}
