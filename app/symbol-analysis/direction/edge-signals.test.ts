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

const bars = (...times: string[]) =>
  ['bar_time_et,close', ...times.map((time) => `2026-05-12 ${time}:00 ET,100`)].join('\n');

const judge = (context: Record<string, unknown>, targetPercent = 0.5) =>
  buildEdgeSignals(context, { ...question, targetPercent }, { withRegimePlan: false });

describe('a target is compared with the usual move in that time', () => {
  it.each([
    [0.8, 'high'],
    [1.25, 'reasonable'],
    [1.75, 'stretched'],
    [1.751, 'low'],
  ])('%f times of it: %s', (ratio, feasibility) => {
    // One bar of 10 minutes, which usually moves by 1%.
    const context = { recentBarsCsv: bars('10:00', '10:10'), indicators: { atrPct: 1 } };
    expect(judge(context, ratio).targetFeasibility).toMatchObject({ feasibility });
  });

  it.each([
    ['their times', { recentBarsCsv: bars('10:00', '10:03', '10:05') }, '1 hour', 5],
    ['the chart, without times', { recentBarsCsv: 'close\n1' }, '30 secs', 20],
    ['nothing', {}, '1 hour', null],
  ])('with bars as long as told by %s', (_case, context, chartBarSize, count) => {
    const pack = judge({ ...context, sessionContext: { chartBarSize }, indicators: { atrPct: 1 } });
    expect(pack.dataQuality.estimatedHorizonBars).toBe(count);
    const projected = count && Number(Math.sqrt(count).toFixed(3));
    expect(pack.targetFeasibility.projectedOneSigmaMovePct).toBe(projected);
  });
});

it('says nothing where nothing is known', () => {
  const pack = judge({ recentBarsCsv: 'bar_time_et,close\n', indicators: [], priceLevels: null });
  expect(pack).not.toHaveProperty('regimeDecisionPlan');
  expect(pack.dataQuality).toMatchObject({ recentBarRows: 0, enoughRecentBars: false });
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
])('%j at %s: %s', (fields, timeBucket, optimizerStatus, name) => {
  const plan = planForRegime(timeBucket, { ...question, ...fields });
  expect(plan).toMatchObject({ optimizerStatus, selectedContextPack: { name } });
  const unknown = plan.groupPriority.filter(({ description }) => !description);
  expect([plan.groupPriority.length > 1, unknown]).toEqual([true, []]);
});
