import type { MarketBar } from '../../../shared/market-bars';
import type { BarField } from '../../../shared/strategy-decisions';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { percentDistance, roundHalfAway, roundPrice } from './rounding';
import { RunningAtr, RunningEma, RunningRsi, RunningVwap, type RunningIndicator } from './running';

/**
 * Oldest first. Strategies may pass anything, even nothing: an indicator without enough bars is
 * null and never throws.
 */
export type Bars = readonly MarketBar[] | null | undefined;

export function barsOrNone(bars: Bars): readonly MarketBar[] {
  return Array.isArray(bars) ? (bars as readonly MarketBar[]) : [];
}

/** The mean of the finite values. */
export function mean(values: readonly number[]): number | null {
  let sum = 0;
  let count = 0;
  for (const value of values) {
    if (!Number.isFinite(value)) continue;
    sum += value;
    count += 1;
  }
  return count > 0 ? sum / count : null;
}

/** Accepts text, because strategy parameters may be strings. */
function readPeriod(period: unknown): number | null {
  const count = toFiniteNumberOrNull(period);
  return count !== null && Number.isInteger(count) && count > 0 ? count : null;
}

function runOver(bars: Bars, indicator: RunningIndicator): number {
  let figure = NaN;
  for (const bar of barsOrNone(bars)) figure = indicator.add(bar);
  return figure;
}

/** Simple moving average of the closes. */
export function sma(bars: Bars, period: number): number | null {
  const count = readPeriod(period);
  if (count === null) return null;
  const closes = lastCloses(bars, count);
  return closes.length < count ? null : roundPrice(mean(closes));
}

/** Has its own loop, because strategies use it most and `runOver` is slower. */
export function ema(bars: Bars, period: number): number | null {
  const count = readPeriod(period);
  if (count === null) return null;
  const average = new RunningEma(count);
  let figure = NaN;
  for (const bar of barsOrNone(bars)) figure = average.add(bar);
  return roundPrice(figure);
}

export function rsi(bars: Bars, period = 14): number | null {
  const count = readPeriod(period);
  return count === null ? null : roundHalfAway(runOver(bars, new RunningRsi(count)), 2);
}

export function atrWilder(bars: Bars, period = 14): number | null {
  const count = readPeriod(period);
  return count === null ? null : roundPrice(runOver(bars, new RunningAtr(count)));
}

/** Anchored at the first of the given bars. */
export function vwap(bars: Bars): number | null {
  return roundPrice(runOver(bars, new RunningVwap()));
}

function extreme(bars: Bars, field: BarField, isBeyond: (a: number, b: number) => boolean) {
  let found: number | null = null;
  for (const bar of barsOrNone(bars)) {
    const value = bar[field];
    if (Number.isFinite(value) && (found === null || isBeyond(value, found))) found = value;
  }
  return found;
}

export function highest(bars: Bars, field: BarField): number | null {
  return extreme(bars, field, (value, found) => value > found);
}

export function lowest(bars: Bars, field: BarField): number | null {
  return extreme(bars, field, (value, found) => value < found);
}

/** Newest first, without invalid closes. */
function lastCloses(bars: Bars, count: number): number[] {
  const list = barsOrNone(bars);
  const closes: number[] = [];
  for (let index = list.length - 1; index >= 0 && closes.length < count; index -= 1) {
    const { close } = list[index]!;
    if (Number.isFinite(close)) closes.push(close);
  }
  return closes;
}

/** Change of the close over the period, in percent. */
export function rateOfChange(bars: Bars, period: number): number | null {
  const closes = lastCloses(bars, period + 1);
  return percentDistance(closes[0], closes[period], 3);
}

/** Standard deviation of the returns between bars, in percent. */
export function realizedVolatilityPct(bars: Bars): number | null {
  const list = barsOrNone(bars);
  const returns = list
    .map(({ close }, index) => {
      const previous = list[index - 1]?.close ?? NaN;
      return (close - previous) / previous;
    })
    .filter(Number.isFinite);
  const average = mean(returns);
  if (average === null || returns.length < 2) return null;
  const variance = mean(returns.map((value) => (value - average) ** 2)) ?? 0;
  return roundHalfAway(Math.sqrt(variance) * 100, 3);
}

/** Mean range of the bars, in percent. */
export function averageRangePct(bars: Bars): number | null {
  const ranges = barsOrNone(bars).map(({ high, low }) =>
    low > 0 ? ((high - low) / low) * 100 : NaN,
  );
  return roundHalfAway(mean(ranges), 2);
}
