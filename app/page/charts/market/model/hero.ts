import { clamp } from '../../../../shared/clamp';
import { confidenceLabelFor } from '../../../../shared/market-story';
import { isBearishSignal } from '../../../../shared/scanner';
import type { MarketHero, MarketRegime, MarketRow } from '../types';
import type { MarketClimate } from './overview-regime';
import {
  DEFENSIVES_LEAD,
  loadingCopy,
  marketRegimeCopy,
  mixedCopy,
  QUIET_INDEX,
  type HeroCopy,
} from './regime-copy';
import { isBuy } from './rows';
import { sectorMatchers } from './sectors';

export const CONFIDENCE_SEGMENTS = 8;

export const segmentsFor = (confidence: number): number =>
  Math.round((confidence / 100) * CONFIDENCE_SEGMENTS);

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

function detectRegime(rows: MarketRow[]): MarketRegime {
  if (shareOf(rows, isBearishSignal) > 0.5) return 'risk_off';
  if (meanOf(rows, (row) => Math.abs(row.changePercent)) > 4.5) return 'volatility';

  const groups = Object.values(sectorMatchers).flatMap((match) => measureGroup(rows, match) ?? []);
  const strong = groups.filter(({ net }) => net > 0.3).length;
  const weak = groups.filter(({ net }) => net < -0.3).length;
  if (strong >= 4 && shareOf(rows, isBuy) > 0.6) return 'broad_rally';
  if (strong >= 2 && weak >= 2) return 'sector_rotation';
  // Signals follow the trend, so a single day of losses doesn't change them.
  if (weak >= 4) return 'risk_off';

  const energy = measureGroup(rows, sectorMatchers.energy);
  if (energy && energy.net > 1 && energy.count >= 2) return 'energy';

  const chips = measureGroup(rows, sectorMatchers.semiconductors);
  const ai = measureGroup(rows, sectorMatchers.ai);
  const chipsLead = chips && chips.net > 0.5 && chips.count >= 2 && (!ai || chips.net >= ai.net);
  return chipsLead ? 'semiconductors' : 'ai_infrastructure';
}

function scoreConfidence(rows: MarketRow[]): number {
  // A sell signal never adds confidence, whatever the row's score.
  const meanScore = meanOf(rows, (row) => (isBearishSignal(row) ? 0 : row.opportunityScore));
  return Math.round(clamp(38 + 0.45 * meanScore + 24 * shareOf(rows, isBuy), 8, 99));
}

/** Few advancing stocks leave no high confidence in the market. */
const MAX_CONFIDENCE_ABOVE_BREADTH = 25;

const QUIET_INDEX_PERCENT = 1;

function chooseCopy(regime: MarketRegime, climate: MarketClimate | null): HeroCopy {
  if (!climate) return marketRegimeCopy[regime];
  if (!climate.regime) return mixedCopy;
  const denied = [
    !climate.defensivesLead && DEFENSIVES_LEAD,
    Math.abs(climate.indexChange) >= QUIET_INDEX_PERCENT && QUIET_INDEX,
  ];
  const copy = marketRegimeCopy[regime];
  return { ...copy, narrative: copy.narrative.filter((sentence) => !denied.includes(sentence)) };
}

/** The rows are the session's extremes, so they describe the market only without an overview. */
export function buildMarketHero(
  rows: MarketRow[],
  climate: MarketClimate | null = null,
): MarketHero {
  const hasRows = rows.length > 0;
  const hasData = hasRows || climate !== null;
  const regime = (climate ? climate.regime : hasRows && detectRegime(rows)) || 'sector_rotation';
  const limit = climate ? Math.round(climate.advancingPct) + MAX_CONFIDENCE_ABOVE_BREADTH : 99;
  const confidence = hasRows ? Math.min(scoreConfidence(rows), limit) : 0;
  return {
    regime,
    ...(hasData ? chooseCopy(regime, climate) : loadingCopy),
    confidence,
    confidenceLabel: confidenceLabelFor(confidence),
    confidenceSegments: segmentsFor(confidence),
  };
}
