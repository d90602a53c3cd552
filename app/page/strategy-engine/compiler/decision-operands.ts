/*
 * Computes the value of one side of a strategy condition from a context, either as of now or as of
 * one bar earlier. The exported function picks a reader by the operand's type, and the readers
 * take their bars from the series of the requested bar size. Apart from constants, whatever can't
 * be read becomes null instead of an error, so callers must treat null as unknown and not as 0.
 */
import { resolveCanonicalBarSize } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { IrOperand } from '../../../shared/strategy-decisions';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { atrWilder, ema, highest, lowest, mean, rsi, sma } from '../indicators/indicators';

/**
 * Text isn't converted here, so even '5' becomes null, as do NaN and the infinities.
 */
const finiteOrNull = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

/** Rounds to an integer of at least `lowest`. Uses the fallback if the value is missing. */
function readCount(value: unknown, fallback: number, lowest: number): number {
  // Only null and undefined take the fallback at this point. Text is converted first: '20' gives
  // 20, and 'abc' gives NaN, which the next line replaces.
  const count = Math.round(Number(value ?? fallback));
  return Number.isFinite(count) ? Math.max(lowest, count) : fallback;
}

function findSeries(context: StrategyContext, timeframe: string | undefined): MarketBar[] {
  // An unknown bar size is read as '1 min'. A series that is loaded but empty is still returned,
  // because `??` skips only missing ones.
  const barSize = resolveCanonicalBarSize(timeframe) ?? '1 min';
  return context.barSeries[barSize] ?? context.barSeries[timeframe ?? ''] ?? context.bars;
}

/** A blank parameter is null: as 0 it would be a limit that every price passes. */
function readParameter(value: unknown): number | null {
  return typeof value === 'string' && !value.trim() ? null : toFiniteNumberOrNull(value);
}

type Operand<Type extends IrOperand['type']> = Extract<IrOperand, { type: Type }>;

function readContext(
  { key }: Operand<'context'>,
  context: StrategyContext,
  previousBar: boolean,
): number | null {
  // Only the prices and the volume have an earlier value. The other keys read the same figure for
  // both bars.
  const barBefore = previousBar ? context.bars.at(-2) : undefined;
  switch (key) {
    case 'currentPrice':
    case 'lastPrice':
      return barBefore ? barBefore.close : (context[key] ?? context.price ?? context.close);
    case 'previousClose':
      return context.previousClose;
    case 'vwap':
      return context.vwap;
    case 'volume':
      if (barBefore) return barBefore.volume ?? null;
      return context.realtime.volume ?? context.latestBar?.volume ?? null;
    case 'changePercent':
      return context.symbolSnapshot.changePercent ?? context.realtime.changePercent;
    default:
      return null;
  }
}

function readIndicator(
  { name, period, field = 'close', timeframe }: Operand<'indicator'>,
  context: StrategyContext,
  previousBar: boolean,
): number | null {
  const series = findSeries(context, timeframe);
  // Without its newest bar the series ends one bar earlier, so each indicator below gives its
  // earlier value with no code of its own.
  const bars = previousBar ? series.slice(0, -1) : series;
  const count = readCount(period, 14, 1);
  // A count of at least 1 matters here: `slice(-0)` would return the whole series.
  const lastBars = bars.slice(-count);
  const priceField = field === 'volume' ? 'close' : field;
  switch (name) {
    case 'sma':
      return sma(bars, count);
    case 'ema':
      return ema(bars, count);
    case 'rsi':
      return rsi(bars, count);
    case 'atr':
      return atrWilder(bars, count);
    case 'highest':
      return highest(lastBars, priceField);
    case 'lowest':
      return lowest(lastBars, priceField);
    case 'roc': {
      // A count of 14 needs 15 bars, as the base is the bar 14 before the last. From 50 to 55 the
      // result is 10. A missing bar gives NaN and a base of 0 gives no finite number, so both end
      // as null.
      const base = bars.at(-1 - count)?.[field] ?? NaN;
      return finiteOrNull((((bars.at(-1)?.[field] ?? NaN) - base) / base) * 100);
    }
    case 'avgVolume':
      return mean(lastBars.map(({ volume }) => volume));
    default:
      return null;
  }
}

/**
 * Returns the value of one side of a condition, now or one bar earlier. Constants are returned as
 * written.
 */
export function evaluateIrOperand(
  operand: IrOperand,
  context: StrategyContext,
  previousBar = false,
): unknown {
  switch (operand.type) {
    case 'constant':
      return operand.value;
    case 'param':
      return readParameter(context.params[operand.key]);
    case 'context':
      return readContext(operand, context, previousBar);
    case 'price': {
      // Offset 2 on the previous bar makes 3, which reads `at(-4)`. Negative offsets are raised to
      // 0, since -1 would read `at(0)`, the oldest bar.
      const barsBack = readCount(operand.offset, 0, 0) + (previousBar ? 1 : 0);
      const bar = findSeries(context, operand.timeframe).at(-1 - barsBack);
      return finiteOrNull(bar?.[operand.field]);
    }
    case 'indicator':
      return readIndicator(operand, context, previousBar);
    default:
      return null;
  }
}
