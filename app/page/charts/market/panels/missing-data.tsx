/*
 * Tests the parts of the market data one by one and joins the labels of those that came back empty
 * into a single warning, or renders nothing.
 */
import { Notice } from '../../../foundation/ui';
import { useMarketTexts } from '../texts/localize';
import type { MarketData } from '../types';

/** Names the parts that the market overview couldn't fetch. */
export function MissingData({ market }: { market: MarketData }) {
  const { strings, label } = useMarketTexts();
  // A part that is present yields false and is filtered out. Capital flow counts as absent when no
  // entry has samples, which includes an empty list, as every is true for it.
  const parts = [
    market.indices.length === 0 && 'Market Indices',
    !market.hasMarketBreadth && 'Market breadth',
    market.sectors.length === 0 && 'Sector Heatmap',
    market.capitalFlow.every(({ sampleSize }) => sampleSize === 0) && 'Capital Flow',
    market.macro.length === 0 && 'Macro',
    !market.pulse && 'Session Pulse',
  ].filter((part) => part !== false);
  if (parts.length === 0) return null;
  return (
    <Notice tone="warn">
      {strings.missingData}: {parts.map(label).join(', ')}. {strings.missingDataRetry}
    </Notice>
  );
}
