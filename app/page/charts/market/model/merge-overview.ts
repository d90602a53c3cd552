import { clamp } from '../../../../shared/clamp';
import type {
  BreadthTrend,
  CapitalFlowGroup,
  IntradayPulse,
  MacroQuote,
  MarketBreadth,
  MarketOverviewReply,
  SectorQuote,
} from '../../../../shared/market-overview';
import { formatFixed, isFigure } from '../../../foundation/format';
import type { IndexQuote, MarketIntelligenceModel } from '../types';
import { normalizeCapitalFlowEntry } from './capital-flow';
import { textOr } from './rows';

/** The displayed market data: from the overview, or else derived from the scanner's rows. */
export interface MarketData {
  indices: IndexQuote[];
  breadth: MarketBreadth;
  breadthTrend: BreadthTrend | null;
  macro: MacroQuote[];
  sectors: SectorQuote[];
  pulse: IntradayPulse | null;
  capitalFlow: CapitalFlowGroup[];
}

function readBreadth(breadth: MarketBreadth | null | undefined): MarketBreadth | null {
  if (!breadth) return null;
  const { advancingPct, advancing, declining, source } = breadth;
  if (![advancingPct, advancing, declining].every(isFigure)) return null;
  return {
    advancingPct: clamp(Math.round(advancingPct), 0, 100),
    advancing: Math.max(0, Math.round(advancing)),
    declining: Math.max(0, Math.round(declining)),
    source: textOr(source, 'Market data'),
  };
}

export function mergeOverview(
  model: MarketIntelligenceModel,
  overview: Partial<MarketOverviewReply> | null,
): MarketData {
  const { indices, macro, sectors, capitalFlow, breadthTrend, intradayPulse } = overview ?? {};
  return {
    indices: (indices ?? [])
      .filter(
        ({ label, value, changePct }) => textOr(label, '') && [value, changePct].every(isFigure),
      )
      .map(({ label, value, changePct }) => ({
        label: label.trim(),
        value: formatFixed(value),
        changePct,
      })),
    breadth: readBreadth(overview?.breadth) ?? model.breadth,
    // Until today's first sample, the breadth is the previous day's.
    breadthTrend: breadthTrend?.samples
      ? { ...breadthTrend, previous: breadthTrend.samples.length ? breadthTrend.previous : null }
      : null,
    macro: (macro ?? []).filter(
      ({ label, value, change, changePct }) => label && [value, change, changePct].every(isFigure),
    ),
    sectors: (sectors ?? []).filter(
      ({ symbol, label, changePct }) => symbol && label && isFigure(changePct),
    ),
    pulse: intradayPulse?.series ? intradayPulse : null,
    capitalFlow: model.capitalFlow.map((placeholder) => {
      const entry = capitalFlow?.find(({ key }) => key === placeholder.key);
      return normalizeCapitalFlowEntry(entry, placeholder) ?? placeholder;
    }),
  };
}
