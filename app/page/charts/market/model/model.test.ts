/*
 * Tests the model through its public entry point, with small sets of raw rows whose omitted fields
 * are filled in by normalization. The cases sit close to the thresholds of the rules, so a changed
 * limit or order of checks shows up as another regime, pick or confidence. Most tests pass no
 * overview and so cover the fallback to the rows; the last one covers merging.
 */
import { describe, expect, it } from 'vitest';
import type { MarketStory } from '../../../../shared/market-story';
import { overlayStory } from '../story/overlay-story';
import { buildMarketIntelligence } from './market-intelligence';

/**
 * Extra fields are spread last, so they can also replace the symbol or the change.
 */
const row = (symbol: string, changePercent: number, fields: object = {}) => ({
  symbol,
  changePercent,
  ...fields,
});
const sectors = [
  'Healthcare',
  'Financial Services',
  'Technology',
  'Consumer Cyclical',
  'Utilities',
];
/**
 * Puts each change in a sector of its own, by position, and marks the first `buys` rows as buys.
 * There are five sectors, so a sixth row would have none.
 */
const inSectors = (changes: number[], buys = 0) =>
  changes.map((change, index) =>
    row(`S${index}`, change, { sector: sectors[index], signal: index < buys ? 'BUY' : 'NEUTRAL' }),
  );
const [sell, energy] = [{ signal: 'SELL' }, { sector: 'Oil & Gas' }];

describe('hero', () => {
  // Several cases differ from a neighbour in one respect, to pin down a limit. Three buys among
  // five rows are exactly 0.6, which isn't above the limit for a broad rally, while four are.
  // Likewise, one falling row of two isn't a majority, so the mean move of 9 makes it volatility
  // and not risk-off.
  it.each([
    [
      'mostly sells, even with large moves',
      [row('A', -9, sell), row('B', -9, sell), row('C', 9)],
      'risk_off',
    ],
    ['half sells and large moves', [row('A', -9, sell), row('B', 9)], 'volatility'],
    ['four strong groups and buys', inSectors([1, 1, 1, 1, 1], 4), 'broad_rally'],
    ['a buy share of exactly 0.6', inSectors([1, 1, 1, 1, 1], 3), 'ai_infrastructure'],
    ['two strong and two weak groups', inSectors([1, 1, -1, -1]), 'sector_rotation'],
    ['four weak groups, even with many buys', inSectors([-1, -1, -1, -1, -1], 5), 'risk_off'],
    ['two rising energy rows', [row('A', 1.2, energy), row('B', 1.2, energy)], 'energy'],
    ['a single energy row', [row('A', 3, energy)], 'ai_infrastructure'],
    [
      'chip stocks ahead of AI stocks',
      [row('INTC', 0.8), row('TXN', 0.8), row('MSFT', 0.5)],
      'semiconductors',
    ],
    [
      'chip stocks behind AI stocks',
      [row('INTC', 0.8), row('TXN', 0.8), row('MSFT', 1)],
      'ai_infrastructure',
    ],
    ['falling AI stocks', [row('MSFT', -1), row('A', 3)], null],
    ['sells that rise today', [row('A', 2, sell), row('B', 2, sell)], 'ai_infrastructure'],
  ])('derives the regime from %s', (_name, rows, regime) => {
    // Without an overview there is no climate, so the regime comes from the rows.
    expect(buildMarketIntelligence(rows).hero.regime).toBe(regime);
  });

  it('computes its confidence from the mean score and the share of buys', () => {
    // The score given as text counts as a number, so the mean is 60. That makes 38 + 0.45 * 60 +
    // 24 * 0.5 = 77, and since all rows advance, the limit of 99 doesn't apply.
    const { hero } = buildMarketIntelligence([
      row('A', 1, { opportunityScore: '50', signal: 'STRONG_BUY' }),
      row('B', 1, { opportunityScore: 70 }),
    ]);
    expect(hero).toMatchObject({
      confidence: 77,
      confidenceLabel: 'Elevated',
      confidenceSegments: 6,
    });
  });

  // A story's confidence is kept between 1 and 99, and the segments follow the result: 1 gives
  // 0.08, so none, and 99 gives 7.92, so all 8. Blank headline parts are dropped and at most three
  // remain. Where the story has nothing valid, the hero's own value stays, such as the confidence
  // of 38.
  it.each([
    [{ confidence: 0 }, { confidence: 1, confidenceSegments: 0 }],
    [{ confidence: 100 }, { confidence: 99, confidenceSegments: 8 }],
    [{ confidence: '75' }, { confidence: 75 }],
    [
      { headline: ['a', ' ', 'b', 'c', 'd'] },
      { headline: ['a', 'b', 'c'], themeLabel: 'a', confidence: 38 },
    ],
    [
      { headline: [''], narrative: ['n'] },
      { themeLabel: 'AI Infrastructure', narrative: ['n'] },
    ],
  ])('uses the valid parts of the story %j', (story, expected) => {
    const { hero } = buildMarketIntelligence([row('A', 1)]);
    expect(overlayStory(hero, story as Partial<MarketStory>)).toMatchObject(expected);
  });
});

describe('opportunities and watch items', () => {
  it('select different symbols, each by its own rule', () => {
    // Each row is made for one category. VOL is at its high but falls, so it can't be a breakout,
    // and DIP falls, so it can't be the AI pick despite its score of 70.
    const { opportunities, aiWatch, breadth } = buildMarketIntelligence([
      row('TOP', 0.5, { opportunityScore: 90, distanceFromHigh: -9, indicators: { rsi: 68 } }),
      row('MOM', 3, { distanceFromHigh: -5, indicators: { momentum: 9, rsi: 60 } }),
      row('VOL', -1, { distanceFromHigh: 0, volumeRatio: 2.43 }),
      row('HIGH', 1, {
        distanceFromHigh: -0.5,
        fiftyTwoWeekHigh: 243.2,
        indicators: { momentum: 1 },
      }),
      row('DIP', -2, { opportunityScore: 70, indicators: { rsi: 35 } }),
    ]);
    // Picks come in the order of the categories, not of the rows, which is why TOP is last despite
    // the highest score.
    expect(opportunities.map(({ symbol, reasons }) => `${symbol}: ${reasons.join(', ')}`)).toEqual([
      'MOM: Momentum accelerating, Strong RSI trend',
      'VOL: 2.4x average volume, Heavy two-way flow',
      'HIGH: New 52-week high, Strong momentum',
      'DIP: Pullback to support, High-conviction setup',
      'TOP: Top opportunity score',
    ]);
    expect(aiWatch.map(({ symbol, insight }) => `${symbol}: ${insight}`)).toEqual([
      'TOP: Becoming extremely extended',
      'MOM: Momentum accelerating',
      'DIP: Testing support, oversold',
    ]);
    // VOL and DIP decline, so three of five rows advance.
    expect(breadth).toEqual({
      advancingPct: 60,
      advancing: 3,
      declining: 2,
      source: 'Scanner sample (5)',
    });
  });

  it('work with a single valid row', () => {
    // Null and the blank symbol are dropped, and the last symbol is trimmed and put in upper case.
    const model = buildMarketIntelligence([
      null,
      { symbol: ' ' },
      { symbol: ' abc ', price: null, signal: 'BUY' },
    ]);
    // Two categories match the only row. With no unused symbol left, the second takes its best row
    // again.
    expect(model.opportunities.map(({ symbol }) => symbol)).toEqual(['ABC', 'ABC']);
    expect(model.aiWatch).toEqual([]);
  });

  it('exclude sell signals from the positive categories, and stay empty if no row fits', () => {
    // Heavy volume and a score of 99 would earn a pick, were it not for the sell signal.
    const crash = { signal: 'STRONG_SELL', volumeRatio: 4, opportunityScore: 99 };
    const { hero, opportunities, aiWatch } = buildMarketIntelligence([
      row('CRASH', -9, { ...crash, indicators: { rsi: 22, momentum: 12 } }),
      row('BOUNCE', 4, { ...crash, fiftyTwoWeekHigh: 90, indicators: { momentum: 30 } }),
      row('FLAT', -1, { indicators: { momentum: -2 }, distanceFromHigh: -30 }),
    ]);
    expect(opportunities).toEqual([]);
    expect(aiWatch).toEqual([
      { symbol: 'CRASH', insight: 'Testing support, oversold', severity: 'caution' },
    ]);
    // Two of three rows fall and two have sell signals, hence risk-off. The scores of 99 count as
    // zero, so confidence stays at its minimum.
    expect(hero).toMatchObject({ regime: 'risk_off', confidence: 38 });
  });

  it('treat a buy signal as weak on the day of a sell-off', () => {
    const signal = {
      signal: 'STRONG_BUY',
      volumeRatio: 1.5,
      indicators: { momentum: 12, rsi: 58 },
    };
    const { hero, opportunities, aiWatch } = buildMarketIntelligence([row('A', -9, signal)]);
    // Only the volume category is left, as its rule doesn't ask for a direction.
    expect(opportunities).toMatchObject([{ categoryKey: 'volume' }]);
    expect(aiWatch).toMatchObject([{ insight: 'Pulling back from highs' }]);
    // The buy share alone would give at least 62, but no row advances, so the limit of 38 applies.
    expect(hero.confidence).toBe(38);
  });
});

it('merges only the valid parts of the overview', () => {
  // The row is the same each time, so any difference from the empty overview comes from the
  // overview.
  const merge = (overview: object) => buildMarketIntelligence([row('A', 1)], overview);
  const model = merge({});
  const flow = { source: 'ETF_PRICE_VOLUME_PROXY', direction: 'inflow' };
  // Each list mixes a usable entry with ones to be refused: a missing value, an unknown direction
  // and an unknown key.
  const { indices, breadth, capitalFlow } = merge({
    indices: [
      { label: ' Dow ', value: 41234.5, changePct: 1 },
      { label: 'Broken', value: null, changePct: 1 },
    ],
    breadth: { advancingPct: 104.6, advancing: 3, declining: -1, source: ' ' },
    capitalFlow: [
      { ...flow, key: 'energy', strength: 1.7, sampleSize: 3.6, instruments: [{ symbol: 'X' }] },
      { ...flow, key: 'healthcare', direction: 'sideways' },
      { ...flow, key: 'crypto' },
    ],
  });
  expect(indices).toEqual([{ label: 'Dow', value: '41,234.50', changePct: 1 }]);
  // The result also has an undefined session, which `toEqual` ignores.
  expect(breadth).toEqual({ advancingPct: 100, advancing: 3, declining: 0, source: 'Market data' });
  // Energy is the second group, hence index 1. Its instrument has no change and is dropped, so the
  // placeholder's instruments remain; the other groups equal those of an empty overview.
  expect(capitalFlow).toEqual(
    model.capitalFlow.with(1, {
      ...model.capitalFlow[1]!,
      direction: 'inflow',
      strength: 1,
      sampleSize: 4,
    }),
  );
  // Without the declining count, the whole breadth falls back to the scanner's sample.
  expect(merge({ breadth: { advancingPct: 50, advancing: 1 } }).breadth).toEqual(model.breadth);
});
