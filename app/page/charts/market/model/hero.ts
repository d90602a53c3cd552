/*
 * Builds the hero: a regime, the copy that goes with it and a confidence. The regime comes from
 * the climate of the whole market if there is one, otherwise from the scanner's rows. Confidence
 * comes from the rows in both cases, but is limited by the breadth of the climate or, without one,
 * of the market data. The averages divide by the number of rows, so the hero checks for rows
 * before it uses them.
 */
import { clamp } from '../../../../shared/clamp';
import { confidenceLabelFor } from '../../../../shared/market-story';
import { isBearishSignal } from '../../../../shared/scanner';
import type { MarketData, MarketHero, MarketRegime, MarketRow } from '../types';
import type { MarketClimate } from './overview-regime';
import { loadingCopy, marketRegimeCopy, mixedCopy, writeCopy } from './regime-copy';
import { isBuy } from './rows';
import { sectorMatchers } from './sectors';

export const CONFIDENCE_SEGMENTS = 8;

/**
 * Each segment covers 12.5 points: a confidence of 77 gives 6.16, so 6 segments.
 */
export const segmentsFor = (confidence: number): number =>
  Math.round((confidence / 100) * CONFIDENCE_SEGMENTS);

/**
 * NaN for no rows, so callers must make sure there is at least one.
 */
const meanOf = (rows: MarketRow[], read: (row: MarketRow) => number) =>
  rows.reduce((sum, row) => sum + read(row), 0) / rows.length;

const shareOf = (rows: MarketRow[], matches: (row: MarketRow) => boolean) =>
  rows.filter(matches).length / rows.length;

/** Null for a group without rows. */
function measureGroup(rows: MarketRow[], matches: (row: MarketRow) => boolean) {
  const members = rows.filter(matches);
  if (members.length === 0) return null;
  return { net: meanOf(members, (row) => row.changePercent), count: members.length };
}

/**
 * The first match wins, so the order matters: selling and large moves come before sectors, and
 * single leading groups come last. Null means that no regime stands out.
 */
function detectRegime(rows: MarketRow[]): MarketRegime | null {
  // Signals follow the trend, so a single day's turn doesn't change them.
  const isFalling = shareOf(rows, (row) => row.changePercent < 0) > 0.5;
  if (isFalling && shareOf(rows, isBearishSignal) > 0.5) return 'risk_off';
  if (meanOf(rows, (row) => Math.abs(row.changePercent)) > 4.5) return 'volatility';

  // Groups without rows drop out here, so they count as neither strong nor weak.
  const groups = Object.values(sectorMatchers).flatMap((match) => measureGroup(rows, match) ?? []);
  const strong = groups.filter(({ net }) => net > 0.3).length;
  const weak = groups.filter(({ net }) => net < -0.3).length;
  if (strong >= 4 && shareOf(rows, isBuy) > 0.6) return 'broad_rally';
  if (strong >= 2 && weak >= 2) return 'sector_rotation';
  // From here on, a falling market gets no leader; it is either risk-off or has no regime.
  if (isFalling) return weak >= 4 ? 'risk_off' : null;

  const energy = measureGroup(rows, sectorMatchers.energy);
  if (energy && energy.net > 1 && energy.count >= 2) return 'energy';

  const chips = measureGroup(rows, sectorMatchers.semiconductors);
  const ai = measureGroup(rows, sectorMatchers.ai);
  // Chips win a tie with AI, and need no comparison if there are no AI rows.
  const chipsLead = chips && chips.net > 0.5 && chips.count >= 2 && (!ai || chips.net >= ai.net);
  if (chipsLead) return 'semiconductors';
  // AI rows, if there are any, speak for themselves: when they fall, gains elsewhere don't make up
  // for it.
  const leaders = ai ?? measureGroup(rows, () => true);
  return leaders && leaders.net > 0 ? 'ai_infrastructure' : null;
}

/** Few advancing stocks leave no high confidence in the market. */
const MAX_CONFIDENCE_ABOVE_BREADTH = 25;
const MIN_CONFIDENCE = 38;

function scoreConfidence(rows: MarketRow[], advancingPct: number): number {
  // A sell signal never adds confidence, whatever the row's score.
  const meanScore = meanOf(rows, (row) => (isBearishSignal(row) ? 0 : row.opportunityScore));
  // Scores of 50 and 70 with one buy among the two rows give 38 + 27 + 12 = 77.
  const score = MIN_CONFIDENCE + 0.45 * meanScore + 24 * shareOf(rows, isBuy);
  // With 40% advancing, the limit is 65. With none, it would be 25, but the minimum raises it to
  // 38.
  const limit = clamp(advancingPct + MAX_CONFIDENCE_ABOVE_BREADTH, MIN_CONFIDENCE, 99);
  return Math.round(Math.min(score, limit));
}

const describeConfidence = (confidence: number) => ({
  confidence,
  confidenceLabel: confidenceLabelFor(confidence),
  confidenceSegments: segmentsFor(confidence),
});

/** The rows are the session's extremes, so they describe the market only without an overview. */
export function buildMarketHero(
  rows: MarketRow[],
  market: MarketData,
  climate: MarketClimate | null,
): MarketHero {
  const hasRows = rows.length > 0;
  if (!hasRows && !climate) {
    return {
      regime: 'sector_rotation',
      ...writeCopy(loadingCopy, market, climate),
      ...describeConfidence(0),
    };
  }
  // A climate without a regime is an answer too: it leads to the mixed copy, not to a regime from
  // the rows.
  const regime = climate ? climate.regime : detectRegime(rows);
  const copy = regime ? marketRegimeCopy[regime] : mixedCopy;
  const { advancingPct } = climate ?? market.breadth;
  return {
    regime,
    ...writeCopy(copy, market, climate),
    ...describeConfidence(hasRows ? scoreConfidence(rows, advancingPct) : 0),
  };
}
