import { isBearishSignal } from '../../../../shared/scanner';
import type { MarketRow, OpportunityCategory, OpportunityPick } from '../types';
import { favoursBuyer, rankBy } from './rows';

interface CategoryRule {
  key: OpportunityCategory;
  label: string;
  rank: (row: MarketRow) => number;
  tieBreak?: (row: MarketRow) => number;
  qualifies: (row: MarketRow) => boolean;
  reasons: (row: MarketRow) => [string, string];
}

/** A stock farther below its 52-week high doesn't count as near it. */
const MAX_BREAKOUT_DISTANCE_PERCENT = 5;

/** In display order, which is also the order in which categories pick their symbols. */
const categoryRules: CategoryRule[] = [
  {
    key: 'momentum',
    label: 'Highest Momentum',
    rank: (row) => row.momentum,
    tieBreak: (row) => row.changePercent,
    qualifies: (row) => row.momentum >= 0 && row.changePercent >= 0,
    reasons: (row) => [
      row.momentum > 0 ? 'Momentum accelerating' : 'Momentum building',
      row.rsi >= 55 ? 'Strong RSI trend' : 'Volume confirming move',
    ],
  },
  {
    key: 'volume',
    label: 'Volume Explosion',
    rank: (row) => row.volumeRatio,
    qualifies: (row) => row.volumeRatio > 1,
    reasons: (row) => [
      `${row.volumeRatio.toFixed(1)}x average volume`,
      row.changePercent >= 0 ? 'Relative strength' : 'Heavy two-way flow',
    ],
  },
  {
    key: 'breakout',
    label: 'Fresh Breakout',
    rank: (row) => row.distanceFromHigh,
    qualifies: (row) =>
      row.changePercent >= 0 &&
      row.fiftyTwoWeekHigh > 0 &&
      row.distanceFromHigh >= -MAX_BREAKOUT_DISTANCE_PERCENT,
    reasons: (row) => [
      row.distanceFromHigh >= -0.5 ? 'New 52-week high' : 'Near 52-week high',
      row.percentB > 0.8 ? 'Breaking upper band' : 'Strong momentum',
    ],
  },
  {
    key: 'pullback',
    label: 'High Conviction Pullback',
    rank: (row) => row.opportunityScore,
    tieBreak: (row) => -row.changePercent,
    qualifies: (row) => favoursBuyer(row) && (row.changePercent < 0 || row.rsi <= 55),
    reasons: (row) => [
      'Pullback to support',
      row.opportunityScore >= 70 ? 'High-conviction setup' : 'Constructive base',
    ],
  },
  {
    key: 'ai',
    label: 'AI Pick',
    rank: (row) => row.opportunityScore,
    qualifies: favoursBuyer,
    reasons: (row) => [
      row.volumeRatio >= 1.5 && row.changePercent > 0
        ? 'Institutional accumulation'
        : 'AI leadership',
      row.opportunityScore >= 75 ? 'Top opportunity score' : 'Trend intact',
    ],
  },
];

/**
 * One pick per category that has a matching row, with different symbols as far as possible. Rows
 * with a sell signal never match.
 */
export function pickTopOpportunities(rows: MarketRow[]): OpportunityPick[] {
  const candidates = rows.filter((row) => !isBearishSignal(row));
  const used = new Set<string>();
  return categoryRules.flatMap(({ key, label, rank, tieBreak, qualifies, reasons }) => {
    const ranked = rankBy(candidates.filter(qualifies), rank, tieBreak);
    const row = ranked.find(({ symbol }) => !used.has(symbol)) ?? ranked[0];
    if (!row) return [];
    used.add(row.symbol);
    return {
      category: label,
      categoryKey: key,
      symbol: row.symbol,
      name: row.name,
      price: row.price,
      changePercent: row.changePercent,
      aiScore: Math.round(row.opportunityScore),
      positive: row.changePercent >= 0,
      reasons: reasons(row),
    };
  });
}
