/**
 * Tells a bad print from a real move: in the first minutes of the premarket, single bars lie far
 * away from all around them.
 */
import type { MarketBar } from '../../shared/market-bars';
import { etMinutesOfDay } from '../../shared/market-time';
import { toFiniteNumberOrNull, toMilliseconds } from '../../shared/value-readers';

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

/** What is usual before a bar. Range and body are distances in price. */
export interface BarBaseline {
  range: number;
  body: number;
  volume: number;
}

/** No baseline is calmer than this, in price. */
export const spikeBaselineFloors = { range: 0.02, body: 0.01 };

/** How many bars before a bar tell what is usual. */
export const MAX_BARS_BEFORE = 30;
/** When bad prints occur: as the premarket opens, and as most brokers join it. */
const EARLY_STARTS = [4 * 60, 8 * 60];
const EARLY_MINUTES = 7;
/** How far a single flat bar may lie from both neighbours, as a part of its price. */
const MAX_STEP_ASIDE = 0.03;
/** A price has come back when no more than this part of its way is left. */
const MAX_DISTANCE_LEFT = 0.2;

export function median(values: readonly number[]): number | null {
  const sorted = values.toSorted((first, second) => first - second);
  const middle = Math.floor(sorted.length / 2);
  const upper = sorted[middle];
  if (upper === undefined) return null;
  return sorted.length % 2 ? upper : ((sorted[middle - 1] ?? upper) + upper) / 2;
}

/** Null for a bar without a time or without one of its prices. */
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

/** From 04:00 to the end of 04:06 Eastern Time, or from 08:00 to the end of 08:06. */
export function isEarlyPremarketBar({ date }: Pick<MarketBar, 'date'>): boolean {
  const minute = etMinutesOfDay(date);
  return (
    minute !== null &&
    EARLY_STARTS.some((start) => minute >= start && minute < start + EARLY_MINUTES)
  );
}

const rangeOf = ({ high, low }: BarForRepair) => high - low;
const bodyOf = ({ open, close }: BarForRepair) => Math.abs(close - open);

/** Bars are listed in the order of time. The fallback serves where those before tell nothing. */
export function localBarBaseline(
  bars: readonly BarForRepair[],
  index: number,
  fallback: BarBaseline,
): BarBaseline {
  const before = bars
    .slice(Math.max(0, index - MAX_BARS_BEFORE), index)
    .filter((bar) => !isEarlyPremarketBar(bar));
  const usual = (measure: (bar: BarForRepair) => number) =>
    median(before.map(measure).filter((value) => value > 0));
  return {
    range: Math.max(usual(rangeOf) ?? fallback.range, spikeBaselineFloors.range),
    body: Math.max(usual(bodyOf) ?? fallback.body, spikeBaselineFloors.body),
    volume: Math.max(usual(({ volume }) => volume) ?? fallback.volume, 0),
  };
}

/** Far from its neighbours, and much wider or busier than usual, or on its own beside them. */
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
  const isAside =
    bar.high < Math.min(previousClose, nextOpen) * (1 - MAX_STEP_ASIDE) ||
    bar.low > Math.max(previousClose, nextOpen) * (1 + MAX_STEP_ASIDE);
  return isDisplaced && (isWide || isBusy || isAside);
}

/** After a bad print the price is where it was before; after news it stays near where it went. */
export function comesBack(
  run: readonly Pick<BarForRepair, 'high' | 'low'>[],
  previousClose: number,
  nextOpen: number,
): boolean {
  const distances = run.flatMap(({ high, low }) => [high - previousClose, previousClose - low]);
  return Math.abs(nextOpen - previousClose) <= MAX_DISTANCE_LEFT * Math.max(...distances);
}
