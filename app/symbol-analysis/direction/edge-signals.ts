/** Calculates the signals for a direction prediction from the bars and the context. */
import { barSizeToSeconds } from '../../shared/bar-sizes';
import { readRecord, toFiniteNumberOrNull } from '../../shared/value-readers';
import {
  averageVolumeRatio,
  closeLocationPct,
  closeReturnPct,
  countDirections,
  roundByToFixed,
} from './bar-figures';
import { findBarMinutes, parseRecentBars, type RecentBar } from './recent-bars';
import { planForRegime } from './regime-plan';
import type { DirectionQuestion } from './types';

/** Fewer bars are insufficient for a prediction. */
export const MIN_BARS = 15;
/** Max relative difference at which the last close still matches the reference price. */
const PRICE_TOLERANCE = 0.001;

/**
 * Looks up one figure by name, and gives null when there is no finite number to return.
 */
type ReadFigure = (name: string) => number | null;

/**
 * Binds one section of the context to a reader, so the measuring functions need neither the
 * context nor their own checks for missing values.
 */
function figuresOf(record: unknown): ReadFigure {
  const figures = readRecord(record);
  return (name) => toFiniteNumberOrNull(figures[name]);
}

/**
 * Parses the bars once and hands the same list to each measurement, so all figures refer to the
 * same latest bar. Figures in the bars take precedence over those of the context's indicators.
 * Unknown figures stay null instead of becoming 0, which would read as a real measurement.
 */
export function buildEdgeSignals(
  context: Record<string, unknown>,
  question: DirectionQuestion,
  { withRegimePlan }: { withRegimePlan: boolean },
) {
  const bars = parseRecentBars(context['recentBarsCsv']);
  const session = readRecord(context['sessionContext']);
  const indicator = figuresOf(context['indicators']);
  const level = figuresOf(context['priceLevels']);
  const chartBarMinutes = readChartBarMinutes(session['chartBarSize']);
  // The bars and indicators in the context have their own bar size, not that of the chart.
  const barMinutes = findBarMinutes(bars) ?? chartBarMinutes;
  // Rounds to whole bars, but never below one: 10 minutes on 3-minute bars give 3.33, so 3, and on
  // 30-minute bars 0.33, so 1 instead of 0. Null stays null if neither the bars nor the chart give
  // a size.
  const horizonBars = barMinutes && Math.max(1, Math.round(question.horizonMinutes / barMinutes));
  // The pack reports the chart's bar size, even when the horizon was counted with the spacing of
  // the bars. If the regime plan is switched off, spreading false adds nothing, so its key is
  // absent rather than null.
  return {
    dataQuality: {
      recentBarRows: bars.length,
      minimumRecentBarRows: MIN_BARS,
      enoughRecentBars: bars.length >= MIN_BARS,
      chartBarMinutes: roundByToFixed(chartBarMinutes),
      estimatedHorizonBars: horizonBars,
      latestBarTimeEt: bars.at(-1)?.time || null,
      latestClose: bars.at(-1)?.close ?? null,
      referencePrice: question.referencePrice,
      latestCloseMatchesReference: isSamePrice(bars.at(-1)?.close, question.referencePrice),
    },
    targetFeasibility: measureTarget(question, horizonBars, indicator),
    trendLocation: locateClose(bars, indicator),
    momentum: measureMomentum(bars, indicator),
    volumeParticipation: measureVolume(bars, indicator),
    keyLevelDistancesPct: {
      previousClose: level('distanceToPreviousClosePct'),
      premarketHigh: level('distanceToPremarketHighPct'),
      premarketLow: level('distanceToPremarketLowPct'),
      sessionHigh: level('distanceToSessionHighPct'),
      sessionLow: level('distanceToSessionLowPct'),
      openingRange5High: level('distanceToOpeningRange5HighPct'),
      openingRange5Low: level('distanceToOpeningRange5LowPct'),
      openingRange15High: level('distanceToOpeningRange15HighPct'),
      openingRange15Low: level('distanceToOpeningRange15LowPct'),
    },
    ...(withRegimePlan && {
      regimeDecisionPlan: planForRegime(session['timeBucket'], question),
    }),
  };
}

/** Returns null for hourly and longer bars, which exceed every horizon. */
function readChartBarMinutes(barSize: unknown): number | null {
  const seconds = barSizeToSeconds(barSize);
  // A chart of 30 seconds gives 0.5 and one of 3600 seconds gives null, as the limit itself is
  // excluded.
  return seconds === null || seconds >= 3600 ? null : seconds / 60;
}

function isSamePrice(close: number | undefined, referencePrice: number): boolean {
  // Without a bar, or with a close that isn't positive, there is nothing to compare, which counts
  // as no match.
  if (close === undefined || close <= 0) return false;
  // The difference is relative to the reference price: at 100, a close of 100.09 matches and one
  // of 100.2 doesn't.
  return Math.abs(close - referencePrice) / referencePrice <= PRICE_TOLERANCE;
}

/** Compares the target with the projected move over the horizon. */
function measureTarget(
  { targetPercent, referencePrice, upTargetPrice, downTargetPrice }: DirectionQuestion,
  horizonBars: number | null,
  indicator: ReadFigure,
) {
  const atrPct = indicator('atrPct');
  const averageRange20Pct = indicator('averageRange20Pct');
  const realizedVolatility10Pct = indicator('realizedVolatility10Pct');
  // Takes the largest of the three per-bar figures, so one quiet measure can't make the target
  // look farther away than the others suggest. Missing ones count as 0 here, and a result of 0
  // means that no usual move is known.
  const barMove = Math.max(atrPct ?? 0, averageRange20Pct ?? 0, realizedVolatility10Pct ?? 0);
  // Scales the move of one bar by the square root of time, as for a random walk. With 0.2% per bar
  // and 5 bars it is 0.2 × 2.236 = 0.447%, so a target of 0.5% has a ratio of 1.119 and is
  // "reasonable".
  const projectedMove =
    horizonBars && barMove ? roundByToFixed(barMove * Math.sqrt(horizonBars)) : null;
  // The check for a positive move prevents a division by zero, as an indicator can be 0 and a tiny
  // projected move can round to 0.
  const compareTo = (move: number | null) =>
    move !== null && move > 0 ? roundByToFixed(targetPercent / move) : null;
  const targetToProjectedMoveRatio = compareTo(projectedMove);
  // Both target distances are positive when the targets lie on their own side of the reference
  // price: 100.5 and 99.5 around 100 each give 0.5.
  return {
    targetPercent,
    upTargetDistancePct: roundByToFixed(((upTargetPrice - referencePrice) / referencePrice) * 100),
    downTargetDistancePct: roundByToFixed(
      ((referencePrice - downTargetPrice) / referencePrice) * 100,
    ),
    atrPct,
    averageRange20Pct,
    realizedVolatility10Pct,
    bestRecentPerBarMovePct: roundByToFixed(barMove || null),
    projectedOneSigmaMovePct: projectedMove,
    targetToAtrRatio: compareTo(atrPct),
    targetToAverageRange20Ratio: compareTo(averageRange20Pct),
    targetToProjectedMoveRatio,
    feasibility: nameFeasibility(targetToProjectedMoveRatio),
  };
}

/**
 * The checks run from the smallest bound up, and each bound belongs to the better class: 1.25 is
 * still "reasonable". A missing ratio is "unknown", which is kept apart from "low".
 */
function nameFeasibility(ratio: number | null): string {
  if (ratio === null) return 'unknown';
  if (ratio <= 0.8) return 'high';
  if (ratio <= 1.25) return 'reasonable';
  return ratio <= 1.75 ? 'stretched' : 'low';
}

/**
 * Prefers the distances in the latest bar, and falls back to the indicators field by field. A
 * distance of 0 is a valid value, with the close right on the line, so only null or a missing bar
 * leads to the fallback.
 */
function locateClose(bars: readonly RecentBar[], indicator: ReadFigure) {
  const latest = bars.at(-1);
  return {
    latestCloseVsPriorBarPct: closeReturnPct(bars, 1),
    latestCloseVsVwapPct: latest?.fromVwapPct ?? indicator('distanceToVwapPct'),
    latestCloseVsEma9Pct: latest?.fromEma9Pct ?? indicator('distanceToEma9Pct'),
    latestCloseVsEma20Pct: latest?.fromEma20Pct ?? indicator('distanceToEma20Pct'),
    latestCloseVsEma50Pct: latest?.fromEma50Pct ?? indicator('distanceToEma50Pct'),
    ema9Vs20Pct: indicator('ema9Vs20Pct'),
    ema20Vs50Pct: indicator('ema20Vs50Pct'),
    closeLocationIn20BarRangePct: closeLocationPct(bars, 20),
    closeLocationIn50BarRangePct: closeLocationPct(bars, 50),
  };
}

function measureMomentum(bars: readonly RecentBar[], indicator: ReadFigure) {
  const rsi14Latest = bars.at(-1)?.rsi14 ?? indicator('rsi14');
  // The sixth bar from the end lies five steps before the latest. With fewer bars, or no RSI in
  // that bar, the change is null, because the indicators hold no earlier value to fall back on.
  const earlierRsi = bars.at(-6)?.rsi14 ?? null;
  return {
    closeReturn3BarsPct: closeReturnPct(bars, 3),
    closeReturn5BarsPct: closeReturnPct(bars, 5),
    closeReturn10BarsPct: closeReturnPct(bars, 10),
    closeReturn20BarsPct: closeReturnPct(bars, 20),
    directionalBarsLast5: countDirections(bars, 5),
    directionalBarsLast10: countDirections(bars, 10),
    rsi14Latest,
    rsi14Change5Bars:
      rsi14Latest === null || earlierRsi === null
        ? null
        : roundByToFixed(rsi14Latest - earlierRsi, 2),
  };
}

function measureVolume(bars: readonly RecentBar[], indicator: ReadFigure) {
  // Uses the same window of ten bars as the direction counts in the momentum section, so the
  // volume averages for rising and falling bars can be read together with those counts.
  const { upVolumeRatioAvg, downVolumeRatioAvg } = countDirections(bars, 10);
  return {
    latestVolumeRatio20: bars.at(-1)?.volumeRatio ?? indicator('volumeRatio20'),
    averageVolumeRatioLast5: averageVolumeRatio(bars, 5),
    averageVolumeRatioLast10: averageVolumeRatio(bars, 10),
    upBarVolumeRatioAvgLast10: upVolumeRatioAvg,
    downBarVolumeRatioAvgLast10: downVolumeRatioAvg,
    averageVolume20: indicator('averageVolume20'),
  };
}
