/*
 * Assembles the market model from two sources that may each be missing. The rows are normalized
 * first, because the fallback breadth, hero, picks and watch list all read them. The overview is
 * then merged over that breadth, and the climate is read from the merged result.
 */
import type { MarketBreadth, MarketOverviewReply } from '../../../../shared/market-overview';
import { etDateOf } from '../../../../shared/market-time';
import { newestPriceTime } from '../../../../shared/scanner';
import type { MarketIntelligenceModel, MarketRow } from '../types';
import { buildMarketHero } from './hero';
import { mergeOverview } from './merge-overview';
import { pickTopOpportunities } from './opportunities';
import { readMarketClimate } from './overview-regime';
import { normalizeRows } from './rows';
import { buildAiWatchList } from './watch-items';

/**
 * Unchanged rows count in the total but on neither side, so the two counts may add up to less than
 * the sample.
 */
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

/** Summarizes the market by fixed rules, from the scanner's rows and the overview if there is one. */
export function buildMarketIntelligence(
  scannerRows: unknown,
  overview: Partial<MarketOverviewReply> | null = null,
): MarketIntelligenceModel {
  const rows = normalizeRows(scannerRows);
  const market = mergeOverview(overview, breadthFromSample(rows));
  const climate = readMarketClimate(market);
  // An index change from another session says nothing about these rows. It is then left undefined,
  // and the picks assume a change of zero.
  const isSameSession = etDateOf(newestPriceTime(rows)) === etDateOf(market.pricedAt);
  return {
    ...market,
    hero: buildMarketHero(rows, market, climate),
    opportunities: pickTopOpportunities(rows, isSameSession ? climate?.indexChange : undefined),
    aiWatch: buildAiWatchList(rows),
    liveCount: rows.length,
    hasLiveData: rows.length > 0,
  };
}
