import type { MarketBar, MarketTick } from '../../../shared/market-bars';
import type { QuoteFields } from '../types';

/** Extracts what a live bar or tick reports along with its price. */
export function extractQuoteFields(source: MarketBar | MarketTick): QuoteFields {
  const { marketHours } = source;
  return {
    quoteChange: source.change ?? null,
    quoteChangePercent: source.changePercent ?? null,
    afterHoursChange: source.afterHoursChange ?? null,
    afterHoursChangePercent: source.afterHoursChangePercent ?? null,
    regularMarketPrice: source.regularMarketPrice ?? null,
    marketHours:
      typeof marketHours === 'number' || typeof marketHours === 'string' ? marketHours : null,
    dayVolume: source.dayVolume ?? null,
  };
}

/** `closed` is the night; `extended` is premarket and after hours. */
export type QuoteSession = 'regular' | 'extended' | 'closed';

/** Parses a provider's own code or text. Null if the quote has none. */
export function quoteSessionOf(marketHours: QuoteFields['marketHours']): QuoteSession | null {
  if (typeof marketHours === 'number') {
    if (marketHours === 4) return 'closed';
    return marketHours === 2 || marketHours === 3 ? 'extended' : 'regular';
  }
  const text = marketHours?.trim().toLowerCase();
  if (!text) return null;
  if (text.includes('closed')) return 'closed';
  return /pre|post|after/.test(text) ? 'extended' : 'regular';
}

export const isPremarketQuote = (marketHours: QuoteFields['marketHours']): boolean =>
  typeof marketHours === 'string' && /pre/i.test(marketHours);
