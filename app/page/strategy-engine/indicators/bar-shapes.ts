/*
 * Answers small questions about price bars: whether a value has just passed a level, which colour
 * a candle has, and what longer bars a day's bars add up to. Aggregation groups bars by their time
 * of day in Eastern Time and folds each group into one bar.
 */
import type { MarketBar } from '../../../shared/market-bars';
import { marketMomentOf } from '../market-moment';
import { barsOrNone, highest, lowest, type Bars } from './indicators';

type Price = number | null | undefined;

export function crossedAbove(previous: Price, current: Price, level: Price): boolean {
  // NaN gets past this check, but a comparison with it is false, so it doesn't count as a crossing
  // either.
  if (previous == null || current == null || level == null) return false;
  // Touching the level belongs to the old side: with a level of 10, a move from 9 to 10 isn't a
  // crossing yet, and the next one from 10 to 11 is, so it counts once.
  return previous <= level && current > level;
}

export function crossedBelow(previous: Price, current: Price, level: Price): boolean {
  if (previous == null || current == null || level == null) return false;
  return previous >= level && current < level;
}

/** A body smaller than the threshold, in percent of the open, is a doji. */
export function candleColor(
  bar: MarketBar | null | undefined,
  dojiThresholdPct = 0,
): 'green' | 'red' | 'doji' | null {
  if (!bar) return null;
  const { open, close } = bar;
  // From 100 to 100.05 the body is 0.05%, a doji at a threshold of 0.1. At the default of 0 this
  // never applies, and only equal prices are a doji. An open of 0 would divide by zero.
  if (open > 0 && (Math.abs(close - open) / open) * 100 < dojiThresholdPct) return 'doji';
  if (close > open) return 'green';
  return close < open ? 'red' : 'doji';
}

/**
 * Aggregates the bars of one day into longer ones, which start at multiples of their length from
 * midnight.
 */
export function aggregateBars(bars: Bars, bucketSeconds: number): MarketBar[] {
  if (!(bucketSeconds > 0)) return [];
  const buckets = new Map<number, MarketBar[]>();
  for (const bar of barsOrNone(bars)) {
    const moment = marketMomentOf(bar);
    if (!moment) continue;
    // With 1800 seconds, 09:45 is 35100 / 1800 = 19.5 and falls into bucket 19. The date plays no
    // part, so bars of several days would be merged.
    const start = Math.floor(moment.seconds / bucketSeconds);
    const bucket = buckets.get(start);
    if (bucket) bucket.push(bar);
    else buckets.set(start, [bar]);
  }
  // Sorts the buckets only. Bars within one keep the order of the input, so that must be oldest
  // first for the open and close to be right.
  return [...buckets].sort(([first], [second]) => first - second).map(([, bucket]) => join(bucket));
}

function join(bars: MarketBar[]): MarketBar {
  const [first, last] = [bars[0]!, bars.at(-1)!];
  return {
    date: first.date,
    open: first.open,
    high: highest(bars, 'high') ?? first.high,
    low: lowest(bars, 'low') ?? first.low,
    close: last.close,
    volume: bars.reduce((sum, { volume }) => sum + (Number.isFinite(volume) ? volume : 0), 0),
  };
}
