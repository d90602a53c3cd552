/*
 * Turns a partial overview into complete market data, so that later steps need no checks for
 * missing lists. Breadth is taken as a whole or not at all, lists lose their invalid items, and
 * each capital flow group falls back on its placeholder. The breadth trend depends on the breadth:
 * it is kept only beside the overview's own.
 */
import { clamp } from '../../../../shared/clamp';
import type {
  BreadthTrend,
  MarketBreadth,
  MarketOverviewReply,
} from '../../../../shared/market-overview';
import { toMilliseconds } from '../../../../shared/value-readers';
import { formatFixed, isFigure } from '../../../foundation/format';
import type { MarketData } from '../types';
import { capitalFlowPlaceholders, normalizeCapitalFlowEntry } from './capital-flow';
import { textOr } from './rows';

function readBreadth(breadth: MarketBreadth | null | undefined): MarketBreadth | null {
  if (!breadth) return null;
  const { advancingPct, advancing, declining, source, session } = breadth;
  // One missing figure rejects the whole breadth, so that counts and percentage never come from
  // different samples.
  if (![advancingPct, advancing, declining].every(isFigure)) return null;
  // An advancing share of 104.6 becomes 100, and a declining count of -1 becomes 0.
  return {
    advancingPct: clamp(Math.round(advancingPct), 0, 100),
    advancing: Math.max(0, Math.round(advancing)),
    declining: Math.max(0, Math.round(declining)),
    source: textOr(source, 'Market data'),
    session,
  };
}

/** Until today's first sample, the breadth is the previous day's, and has no change from it. */
function readTrend(trend: BreadthTrend | null | undefined): BreadthTrend | null {
  // A trend without a sample list counts as missing, but an empty list is valid and only loses its
  // previous value.
  if (!trend?.samples) return null;
  return { ...trend, previous: trend.samples.length > 0 ? trend.previous : null };
}

/**
 * What the overview lacks is empty. The breadth is then that of the scanner's rows, which don't compare
 * with the hundreds of stocks of the trend.
 */
export function mergeOverview(
  overview: Partial<MarketOverviewReply> | null,
  scannedBreadth: MarketBreadth,
): MarketData {
  const { indices, macro, sectors, capitalFlow, intradayPulse } = overview ?? {};
  // Null here has three effects below: the scanned breadth is used, the market breadth flag is
  // false and the trend is dropped.
  const marketBreadth = readBreadth(overview?.breadth);
  return {
    pricedAt: toMilliseconds(overview?.pricedAt),
    indices: (indices ?? [])
      .filter(
        ({ label, value, changePct }) => textOr(label, '') && [value, changePct].every(isFigure),
      )
      .map(({ label, value, changePct }) => ({
        label: label.trim(),
        value: formatFixed(value),
        changePct,
      })),
    breadth: marketBreadth ?? scannedBreadth,
    hasMarketBreadth: marketBreadth !== null,
    breadthTrend: marketBreadth && readTrend(overview?.breadthTrend),
    macro: (macro ?? []).filter(
      ({ label, value, change, changePct }) => label && [value, change, changePct].every(isFigure),
    ),
    sectors: (sectors ?? []).filter(
      ({ symbol, label, changePct }) => symbol && label && isFigure(changePct),
    ),
    pulse: intradayPulse?.series ? intradayPulse : null,
    capitalFlow: capitalFlowPlaceholders().map((placeholder) => {
      // Looking up by placeholder key keeps the groups and their order fixed: an entry with an
      // unknown key is ignored, and the first of two with the same key wins.
      const entry = capitalFlow?.find(({ key }) => key === placeholder.key);
      return normalizeCapitalFlowEntry(entry, placeholder) ?? placeholder;
    }),
  };
}
