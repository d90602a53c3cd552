/*
 * Checks how bar sizes, target distances and missing input turn into edge signals, and which
 * regime plan a question gets. Both units run for real, without mocks, on a shared SOXL question
 * with a reference price of 100. The helpers vary only the bar times, the context and the target
 * percentage, so every expected figure can be worked out by hand. The signal tests leave the
 * regime plan out, and the last table calls it directly.
 */
import { describe, expect, it, test } from 'vitest';
import { buildEdgeSignals } from './edge-signals';
import { planForRegime } from './regime-plan';

const question = {
  symbol: 'SOXL',
  generatedAt: '',
  horizonMinutes: 10,
  targetPercent: 0.5,
  referencePrice: 100,
  upTargetPrice: 100.5,
  downTargetPrice: 99.5,
};

/**
 * Each bar closes at 100 and has no other columns, so only the spacing of the times matters.
 */
const bars = (...times: string[]) =>
  ['bar_time_et,close', ...times.map((time) => `2026-05-12 ${time}:00 ET,100`)].join('\n');

const build = (context: Record<string, unknown>, targetPercent = 0.5) =>
  buildEdgeSignals(context, { ...question, targetPercent }, { withRegimePlan: false });

describe('target feasibility', () => {
  it.each([
    [0.8, 'high'],
    [1.25, 'reasonable'],
    [1.75, 'stretched'],
    [1.751, 'low'],
  ])('at %f times the projected move is %s', (ratio, feasibility) => {
    // A single 10-minute bar, with a usual move of 1%.
    const context = { recentBarsCsv: bars('10:00', '10:10'), indicators: { atrPct: 1 } };
    // The horizon of 10 minutes is one bar, so the projected move is 1% × √1 = 1 and the target
    // percentage is itself the ratio. The first three rows sit exactly on the inclusive upper
    // bounds.
    expect(build(context, ratio).targetFeasibility).toMatchObject({ feasibility });
  });

  // The gaps of 3 and 2 minutes give a bar size of 2, hence 10 / 2 = 5 bars, although the chart
  // says one hour. At 30 seconds it is 10 / 0.5 = 20.
  it.each([
    ['the bar times', { recentBarsCsv: bars('10:00', '10:03', '10:05') }, '1 hour', 5],
    ['the chart if the bars have no times', { recentBarsCsv: 'close\n1' }, '30 secs', 20],
    ['nowhere on an hourly chart without bars', {}, '1 hour', null],
  ])('gets the bar size from %s', (_case, context, chartBarSize, count) => {
    const pack = build({ ...context, sessionContext: { chartBarSize }, indicators: { atrPct: 1 } });
    expect(pack.dataQuality.estimatedHorizonBars).toBe(count);
    // A null count passes through, since no move can be projected without a bar size.
    const projected = count && Number(Math.sqrt(count).toFixed(3));
    expect(pack.targetFeasibility.projectedOneSigmaMovePct).toBe(projected);
  });
});

it('returns null for unknown values', () => {
  const pack = build({ recentBarsCsv: 'bar_time_et,close\n', indicators: [], priceLevels: null });
  expect(pack).not.toHaveProperty('regimeDecisionPlan');
  expect(pack.dataQuality).toMatchObject({ recentBarRows: 0, enoughRecentBars: false });
  // The direction counts are taken out first because they are objects with zeros, while every
  // other figure has to be null.
  const { directionalBarsLast5, directionalBarsLast10, ...momentum } = pack.momentum;
  const figures = [momentum, pack.trendLocation, pack.volumeParticipation].flatMap(Object.values);
  expect(new Set(figures)).toEqual(new Set([null]));
  expect(directionalBarsLast5).toEqual(directionalBarsLast10);
  expect(directionalBarsLast5).toMatchObject({ upBars: 0, upVolumeRatioAvg: null });
});

test.each([
  [{}, 'midday', 'matched_regime', 'target_feasibility+trend_location'],
  [{}, 'premarket', 'fallback_profile_pack', 'target_feasibility+tape_momentum'],
  [{ symbol: 'SPY' }, 'midday', 'not_calibrated_for_symbol', 'general_realtime_edge_pack'],
  [{ horizonMinutes: 15 }, null, 'not_calibrated_for_profile', 'general_realtime_edge_pack'],
  [{ targetPercent: 0.6 }, null, 'not_calibrated_for_profile', 'general_realtime_edge_pack'],
])('planForRegime with %j at %s returns %s', (fields, timeBucket, optimizerStatus, name) => {
  // The fields of a row override the shared question, so a row shows the effect of a single
  // change.
  const plan = planForRegime(timeBucket, { ...question, ...fields });
  expect(plan).toMatchObject({ optimizerStatus, selectedContextPack: { name } });
  const unknown = plan.groupPriority.filter(({ description }) => !description);
  expect([plan.groupPriority.length > 1, unknown]).toEqual([true, []]);
});
