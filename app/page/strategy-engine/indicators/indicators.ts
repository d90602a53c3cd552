import type { MarketBar } from '../../../shared/market-bars';
import type { BarField } from '../../../shared/strategy-decisions';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { percentDistance, roundHalfAway } from './rounding';
import { runningAtr, runningEma, runningRsi, runningVwap, type RunningIndicator } from './running';

/**
 * Oldest first. Strategies hand over what they found, which may be nothing: an indicator without
 * enough bars is null, never an error.
 */
export type Bars = readonly MarketBar[] | null | undefined;

export function barsOrNone(bars: Bars): readonly MarketBar[] {
  return Array.isArray(bars) ? (bars as readonly MarketBar[]) : [];
}

function valuesOf(bars: Bars, field: BarField): number[] {
  return barsOrNone(bars)
    .map((bar) => bar[field])
    .filter(Number.isFinite);
}

/** The mean of the values that are there. */
export function mean(values: readonly number[]): number | null {
  if (values.length === 0) return null;
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}

/** A strategy's parameter may come as text. */
function readPeriod(period: unknown): number | null {
  const count = toFiniteNumberOrNull(period);
  return count !== null && Number.isInteger(count) && count > 0 ? count : null;
}

function runOver(
  bars: Bars,
  period: unknown,
  start: (period: number) => RunningIndicator,
  decimals: number,
): number | null {
  const count = readPeriod(period);
  if (count === null) return null;
  const next = start(count);
  let value: number | null = null;
  for (const bar of barsOrNone(bars)) value = next(bar);
  return roundHalfAway(value, decimals);
}

/** The mean of the last closes. */
export function sma(bars: Bars, period: number): number | null {
  const count = readPeriod(period);
  const closes = valuesOf(bars, 'close');
  if (count === null || closes.length < count) return null;
  return roundHalfAway(mean(closes.slice(-count)));
}

export function ema(bars: Bars, period: number): number | null {
  return runOver(bars, period, runningEma, 4);
}

export function rsi(bars: Bars, period = 14): number | null {
  return runOver(bars, period, runningRsi, 2);
}

export function atrWilder(bars: Bars, period = 14): number | null {
  return runOver(bars, period, runningAtr, 4);
}

/** Over all the bars that are given, so the first of them is its anchor. */
export function vwap(bars: Bars): number | null {
  return runOver(bars, 1, runningVwap, 4);
}

export function highest(bars: Bars, field: BarField): number | null {
  return valuesOf(bars, field).reduce<number | null>(
    (best, value) => (best === null || value > best ? value : best),
    null,
  );
}

export function lowest(bars: Bars, field: BarField): number | null {
  return valuesOf(bars, field).reduce<number | null>(
    (best, value) => (best === null || value < best ? value : best),
    null,
  );
}

/** The change over the last closes in percent. */
export function rateOfChange(bars: Bars, period: number): number | null {
  const closes = valuesOf(bars, 'close');
  return percentDistance(closes.at(-1), closes[closes.length - 1 - period], 3);
}

/** The standard deviation of the returns from bar to bar, in percent. */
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

/** The mean height of the bars in percent. */
export function averageRangePct(bars: Bars): number | null {
  const ranges = barsOrNone(bars)
    .filter(({ low }) => low > 0)
    .map(({ high, low }) => ((high - low) / low) * 100);
  return roundHalfAway(mean(ranges.filter(Number.isFinite)), 2);
}
