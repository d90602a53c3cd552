/*
 * Lists the chart's indicators and ties each one to its label, colour, placement and calculation.
 * The chart walks this list to add lines, and uses the entries themselves as map keys, so they
 * must stay the same objects while a chart exists.
 */
import type { MarketBar } from '../../../../shared/market-bars';
import type { Token } from '../../../foundation/charts';
import type { IndicatorFlags, IndicatorKey } from '../types';
import {
  buildSessionVwapSeries,
  computeBollingerBands,
  computeEma,
  computeRsi,
  computeSma,
} from './indicators';

export interface IndicatorDefinition {
  key: IndicatorKey;
  label: string;
  color: Token;
  /** An overlay is drawn in the price pane; an oscillator has its own pane. */
  group: 'overlay' | 'oscillator';
  /** Returns the values of each of its lines. */
  compute: (bars: readonly MarketBar[]) => number[][];
}

/**
 * `compute` must return as many arrays as `addIndicatorLines` creates lines, in the same order,
 * because they are paired by index. Bollinger has two, upper then lower; the others have one.
 */
function overlay(
  key: IndicatorKey,
  label: string,
  color: Token,
  compute: IndicatorDefinition['compute'],
): IndicatorDefinition {
  return { key, label, color, group: 'overlay', compute };
}

/** In menu order. */
export const chartIndicatorDefinitions: IndicatorDefinition[] = [
  overlay('vwap', 'VWAP', 'warn', (bars) => [buildSessionVwapSeries(bars)]),
  overlay('sma9', 'SMA 9', 'info', (bars) => [computeSma(bars, 9)]),
  overlay('sma20', 'SMA 20', 'violet', (bars) => [computeSma(bars, 20)]),
  overlay('sma50', 'SMA 50', 'ink', (bars) => [computeSma(bars, 50)]),
  overlay('ema9', 'EMA 9', 'gain', (bars) => [computeEma(bars, 9)]),
  overlay('ema21', 'EMA 21', 'loss', (bars) => [computeEma(bars, 21)]),
  overlay('bb', 'Bollinger (20, 2)', 'muted', (bars) => computeBollingerBands(bars, 20, 2)),
  {
    key: 'rsi',
    label: 'RSI 14',
    color: 'violet',
    group: 'oscillator',
    compute: (bars) => [computeRsi(bars, 14)],
  },
];

/**
 * Built from the list, so a new indicator starts switched off without an edit here.
 */
export const defaultChartIndicators = Object.fromEntries(
  chartIndicatorDefinitions.map(({ key }) => [key, false]),
) as IndicatorFlags;
