/**
 * Detects bad prints: in the first minutes of the premarket, single bars may be far off the market.
 */
import type { MarketBar } from '../../../shared/market-bars';
import { etMinutesOfDay } from '../../../shared/market-time';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';

export interface BarForRepair {
  raw: MarketBar;
  date: string;
  timestampMs: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
}

/** Typical values of the bars before one. Range and body are price differences. */
export interface BarBaseline {
  range: number;
  body: number;
  volume: number;
}

/** Minimum values of a baseline, in price. */
const spikeBaselineFloors = { range: 0.02, body: 0.01 };

/** Number of preceding bars that make up the baseline. */
export const MAX_BARS_BEFORE = 30;
/** Bad prints occur when the premarket opens, and when most brokers join it. */
const EARLY_STARTS = [4 * 60, 8 * 60];
const EARLY_MINUTES = 7;
/** Maximum distance of a normal flat bar from both neighbours, as a fraction of the price. */
const MAX_NEIGHBOUR_DISTANCE = 0.03;
/** The price has returned when at most this fraction of its move remains. */
const MAX_DISTANCE_LEFT = 0.2;

export function median(values: readonly number[]): number | null {
  const sorted = values.toSorted((first, second) => first - second);
  const middle = Math.floor(sorted.length / 2);
  const upper = sorted[middle];
  if (upper === undefined) return null;
  return sorted.length % 2 ? upper : ((sorted[middle - 1] ?? upper) + upper) / 2;
}

/** Returns null for a bar without a time or one of its prices. */
export function parseBarForRepair(bar: MarketBar | null | undefined): BarForRepair | null {
  const timestampMs = toMilliseconds(bar?.date);
  if (!bar || timestampMs === null) return null;
  const [open, high, low, close] = [bar.open, bar.high, bar.low, bar.close].map(
    toFiniteNumberOrNull,
  );
  if (open == null || high == null || low == null || close == null) return null;
  const volume = Number.isFinite(bar.volume) ? Math.max(0, bar.volume) : 0;
  return { raw: bar, date: bar.date, timestampMs, open, high, low, close, volume };
}

/** Whether the bar is from 04:00–04:06 or 08:00–08:06 Eastern Time. */
export function isEarlyPremarketBar({ date }: Pick<MarketBar, 'date'>): boolean {
  const minute = etMinutesOfDay(date);
  return (
    minute !== null &&
    EARLY_STARTS.some((start) => minute >= start && minute < start + EARLY_MINUTES)
  );
}

type Prices = Pick<MarketBar, 'open' | 'high' | 'low' | 'close' | 'volume'>;

const rangeOf = ({ high, low }: Prices) => high - low;
const bodyOf = ({ open, close }: Prices) => Math.abs(close - open);

/** Returns the typical values of the bars. The fallback is used where they have none above 0. */
export function baselineOf(
  bars: readonly Prices[],
  fallback: BarBaseline = { range: 0, body: 0, volume: 0 },
): BarBaseline {
  const typical = (measure: (bar: Prices) => number) =>
    median(bars.map(measure).filter((value) => value > 0));
  return {
    range: Math.max(typical(rangeOf) ?? fallback.range, spikeBaselineFloors.range),
    body: Math.max(typical(bodyOf) ?? fallback.body, spikeBaselineFloors.body),
    volume: typical(({ volume }) => volume) ?? fallback.volume,
  };
}

/** Bars are sorted by time. */
export function localBarBaseline(
  bars: readonly BarForRepair[],
  index: number,
  fallback: BarBaseline,
): BarBaseline {
  const before = bars.slice(Math.max(0, index - MAX_BARS_BEFORE), index);
  return baselineOf(
    before.filter((bar) => !isEarlyPremarketBar(bar)),
    fallback,
  );
}

/**
 * Far from its neighbours, and also much wider than usual, with much more volume, or entirely
 * outside their prices.
 */
export function isSpikeBar(
  bar: BarForRepair,
  baseline: BarBaseline,
  previousClose: number,
  nextOpen: number,
): boolean {
  const limit = Math.max(2.5 * baseline.range, 2.5 * baseline.body, 0.05);
  const isDisplaced = [
    bar.open - previousClose,
    bar.close - nextOpen,
    bar.high - nextOpen,
    bar.low - previousClose,
  ].some((distance) => Math.abs(distance) >= limit);
  const isWide = rangeOf(bar) >= 6 * baseline.range;
  const isBusy = baseline.volume > 0 && bar.volume >= 8 * baseline.volume;
  const isOutside =
    bar.high < Math.min(previousClose, nextOpen) * (1 - MAX_NEIGHBOUR_DISTANCE) ||
    bar.low > Math.max(previousClose, nextOpen) * (1 + MAX_NEIGHBOUR_DISTANCE);
  return isDisplaced && (isWide || isBusy || isOutside);
}

/** After a bad print the price returns to where it was; after news it stays near its new level. */
export function hasReverted(
  run: readonly Pick<BarForRepair, 'high' | 'low'>[],
  previousClose: number,
  nextOpen: number,
): boolean {
  const distances = run.flatMap(({ high, low }) => [high - previousClose, previousClose - low]);
  return Math.abs(nextOpen - previousClose) <= MAX_DISTANCE_LEFT * Math.max(...distances);
}
