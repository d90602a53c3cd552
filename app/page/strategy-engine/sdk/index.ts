import type { MarketBar } from '../../../shared/market-bars';
import type {
  StrategyContext,
  StrategySchedule,
  StrategySymbolContext,
} from '../../../shared/strategy-context';
import type { StrategyLogEntry } from '../../../shared/strategy-evaluations';
import { normalizeSymbol } from '../../../shared/symbols';
import { normalizeBarSeriesKey } from '../context/symbol-context';
import { aggregateBars, candleColor, crossedAbove, crossedBelow } from '../indicators/bar-shapes';
import { atrWilder, ema, highest, lowest, rsi, sma, vwap } from '../indicators/indicators';
import { percentDistance, roundHalfAway } from '../indicators/rounding';
import { actions } from './actions';
import {
  betweenEt,
  findAtEt,
  findAtOrAfterEt,
  findAtOrBeforeEt,
  getBarEtTimeFull,
} from './clock-lookups';
import { createScheduleHelpers } from './schedule-helpers';
import type { StrategyState } from './strategy-state';

type Price = number | null | undefined;

/** As many as the console shows. The limit keeps an endless loop from filling the memory. */
const MAX_LOGS = 400;

/** Frozen like the other groups, because all strategies share them. */
const math = Object.freeze({
  round: roundHalfAway,
  percentFrom: percentDistance,
  /** Return of a trade in percent. */
  longPnlPct: (entry: Price, exit: Price) => percentDistance(exit, entry, 4),
  /** Relative to the exit price, which mirrors the long trade. */
  shortPnlPct: (entry: Price, exit: Price) => percentDistance(entry, exit, 4),
});

const ta = Object.freeze({ sma, ema, vwap, rsi, atr: atrWilder, highest, lowest });

const price = Object.freeze({ crossedAbove, crossedBelow });

type WithSeries = Pick<StrategyContext, 'barSeries'>;

function forSize({ barSeries }: WithSeries, barSize: string): MarketBar[] {
  return barSeries[normalizeBarSeriesKey(barSize)] ?? [];
}

const bars = Object.freeze({
  findAtEt,
  findAtOrAfterEt,
  findAtOrBeforeEt,
  betweenEt,
  forSize,
  latestForSize: (context: WithSeries, barSize: string) => forSize(context, barSize).at(-1) ?? null,
  aggregate: aggregateBars,
  candleColor,
  getBarEtTimeFull,
});

function findSymbol(context: StrategyContext, symbol: string): StrategySymbolContext | null {
  return context.symbols[normalizeSymbol(symbol)] ?? null;
}

function barsOfSymbol(context: StrategyContext, symbol: string, barSize?: string): MarketBar[] {
  const found = findSymbol(context, symbol);
  if (!found) return [];
  return barSize ? forSize(found, barSize) : found.bars;
}

const symbols = Object.freeze({
  get: findSymbol,
  bars: barsOfSymbol,
  latestBar: (context: StrategyContext, symbol: string, barSize?: string) =>
    barsOfSymbol(context, symbol, barSize).at(-1) ?? null,
  close(context: StrategyContext, symbol: string, barSize?: string): number | null {
    const close = barsOfSymbol(context, symbol, barSize).at(-1)?.close;
    return Number.isFinite(close) ? Number(close) : (findSymbol(context, symbol)?.close ?? null);
  },
});

interface StrategySdkOptions {
  state: StrategyState;
  /** The strategy's log entries are added here. */
  logs: StrategyLogEntry[];
  schedule: StrategySchedule;
}

/** Everything that a strategy can use besides JavaScript itself. Created for each run. */
export function createStrategySdk({ state, logs, schedule }: StrategySdkOptions) {
  return {
    math,
    ta,
    price,
    bars,
    symbols,
    actions,
    state: state.object,
    schedule: createScheduleHelpers(schedule, state.values),
    log(level: string, message: string, context?: unknown): void {
      if (logs.length >= MAX_LOGS) logs.shift();
      logs.push({ level, message, context });
    },
  };
}

export type StrategySdk = ReturnType<typeof createStrategySdk>;
