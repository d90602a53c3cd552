import type { MarketBreadth } from '../../../../shared/market-overview';
import type { MarketIntelligenceModel, MarketRow } from '../types';
import { capitalFlowPlaceholders } from './capital-flow';
import { buildMarketHero } from './hero';
import { pickTopOpportunities } from './opportunities';
import { normalizeRows } from './rows';
import { buildAiWatchList } from './watch-items';

function breadthFromSample(rows: MarketRow[]): MarketBreadth {
  if (rows.length === 0) {
    return { advancingPct: 0, advancing: 0, declining: 0, source: 'Awaiting live breadth' };
  }
  const advancing = rows.filter((row) => row.changePercent > 0).length;
  return {
    advancingPct: Math.round((advancing / rows.length) * 100),
    advancing,
    declining: rows.filter((row) => row.changePercent < 0).length,
    source: `Scanner sample (${rows.length})`,
  };
}

/** Summarizes the market from the scanner's rows alone, by fixed rules. */
export function buildMarketIntelligence(scannerRows: unknown): MarketIntelligenceModel {
  const rows = normalizeRows(scannerRows);
  return {
    hero: buildMarketHero(rows),
    capitalFlow: capitalFlowPlaceholders(),
    opportunities: pickTopOpportunities(rows),
    aiWatch: buildAiWatchList(rows),
    breadth: breadthFromSample(rows),
    liveCount: rows.length,
    hasLiveData: rows.length > 0,
  };
}
