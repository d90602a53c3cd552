import { isBearishSignal } from '../../../../shared/scanner';
import type { MarketRow, OpportunityCategory, OpportunityPick } from '../types';
import {
  favoursBuyer,
  HEAVY_VOLUME_RATIO,
  hasNewYearHigh,
  isBuy,
  rankBy,
  STRONG_SCORE,
} from './rows';
import { sectorMatchers } from './sectors';

interface CategoryRule {
  key: OpportunityCategory;
  label: (row: MarketRow) => string;
  rank: (row: MarketRow) => number;
  tieBreak?: (row: MarketRow) => number;
  qualifies: (row: MarketRow, indexChange: number) => boolean;
  /** False for a reason that the row's figures deny. */
  reasons: (row: MarketRow, indexChange: number) => (string | false)[];
}

/** A stock farther below its 52-week high isn't breaking out. */
const MAX_BREAKOUT_DISTANCE_PERCENT = 2;

/** A stock that rises more has left its support. */
const MAX_PULLBACK_RISE_PERCENT = 1;

/** When the whole market falls more, a falling stock isn't just pulling back. */
const BROAD_SELLING_PERCENT = -1;

/** Within this distance of its 21-day average, a stock is at support. */
const SUPPORT_REACH = 0.03;

const isBreakingOut = ({ changePercent, fiftyTwoWeekHigh, distanceFromHigh }: MarketRow) =>
  changePercent >= 0 && fiftyTwoWeekHigh > 0 && distanceFromHigh >= -MAX_BREAKOUT_DISTANCE_PERCENT;

/** Unknown figures deny nothing. */
const isBelowDayHigh = ({ price, dayHigh }: MarketRow) =>
  dayHigh === null || price < dayHigh * 0.99;
const isAtSupport = ({ price, ema21 }: MarketRow) =>
  ema21 === null || Math.abs(price / ema21 - 1) <= SUPPORT_REACH;

/** In display order, which is also the order in which categories pick their symbols. */
const categoryRules: CategoryRule[] = [
  {
    key: 'momentum',
    label: () => 'Highest Momentum',
    rank: (row) => row.momentum,
    tieBreak: (row) => row.changePercent,
    qualifies: (row) => row.momentum > 0 && row.changePercent >= 0,
    reasons: (row) => [
      row.changePercent > 0 ? 'Momentum accelerating' : 'Momentum building',
      row.rsi >= 55 ? 'Strong RSI trend' : row.volumeRatio > 1 && 'Volume confirming move',
    ],
  },
  {
    key: 'volume',
    label: () => 'Volume Explosion',
    rank: (row) => row.volumeRatio,
    qualifies: (row) => row.volumeRatio >= HEAVY_VOLUME_RATIO,
    reasons: (row, indexChange) => [
      `${row.volumeRatio.toFixed(1)}x average volume`,
      row.changePercent > Math.max(indexChange, 0) ? 'Relative strength' : 'Heavy two-way flow',
    ],
  },
  {
    key: 'breakout',
    label: () => 'Fresh Breakout',
    rank: (row) => row.distanceFromHigh,
    qualifies: isBreakingOut,
    reasons: (row) => [
      hasNewYearHigh(row) ? 'New 52-week high' : 'Near 52-week high',
      row.percentB >= 1 ? 'Breaking upper band' : row.momentum > 0 && 'Strong momentum',
    ],
  },
  {
    key: 'pullback',
    label: (row) =>
      row.opportunityScore >= STRONG_SCORE ? 'High Conviction Pullback' : 'Pullback',
    rank: (row) => row.opportunityScore,
    tieBreak: (row) => -row.changePercent,
    qualifies: (row, indexChange) =>
      favoursBuyer(row) &&
      (row.changePercent < 0 ? indexChange > BROAD_SELLING_PERCENT : row.rsi <= 55) &&
      row.changePercent <= MAX_PULLBACK_RISE_PERCENT &&
      !isBreakingOut(row) &&
      isBelowDayHigh(row) &&
      isAtSupport(row),
    reasons: (row) => [
      'Pullback to support',
      row.opportunityScore >= 70 ? 'High-conviction setup' : isBuy(row) && 'Constructive base',
    ],
  },
  {
    key: 'ai',
    label: () => 'AI Pick',
    rank: (row) => row.opportunityScore,
    qualifies: (row) => favoursBuyer(row) && row.changePercent >= 0,
    reasons: (row, indexChange) => [
      row.volumeRatio >= HEAVY_VOLUME_RATIO && row.changePercent > 0
        ? 'Institutional accumulation'
        : sectorMatchers.ai(row) && row.changePercent > indexChange && 'AI leadership',
      row.opportunityScore >= 75 ? 'Top opportunity score' : isBuy(row) && 'Trend intact',
    ],
  },
];

/**
 * One pick per category that has a matching row, with different symbols as far as possible. Rows
 * with a sell signal never match. `indexChange` is the market's move, if it is known.
 */
export function pickTopOpportunities(rows: MarketRow[], indexChange = 0): OpportunityPick[] {
  const candidates = rows.filter((row) => !isBearishSignal(row));
  const used = new Set<string>();
  return categoryRules.flatMap(({ key, label, rank, tieBreak, qualifies, reasons }) => {
    const ranked = rankBy(
      candidates.filter((row) => qualifies(row, indexChange)),
      rank,
      tieBreak,
    );
    const row = ranked.find(({ symbol }) => !used.has(symbol)) ?? ranked[0];
    if (!row) return [];
    used.add(row.symbol);
    return {
      category: label(row),
      categoryKey: key,
      symbol: row.symbol,
      name: row.name,
      price: row.price,
      changePercent: row.changePercent,
      aiScore: Math.round(row.opportunityScore),
      positive: row.changePercent >= 0,
      reasons: reasons(row, indexChange).filter((reason) => reason !== false),
    };
  });
}
