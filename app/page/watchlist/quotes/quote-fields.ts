import type { MarketBar, MarketTick } from '../../../shared/market-bars';
import type { QuoteFields } from '../types';

/** What a live bar or tick tells beside its price. */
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
  };
}

/** `closed` is the night; `extended` both the premarket and after hours. */
export type QuoteSession = 'regular' | 'extended' | 'closed';

/** Providers write a code or a text of their own. Null when the quote doesn't tell. */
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
