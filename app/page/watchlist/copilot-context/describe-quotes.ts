/*
 * Describes the watchlist's quotes by passing each item through the same display logic as its row.
 * The day's volume is worked out separately from the chart's bars, or taken from the item.
 */
import { dayBarsOf, sumVolume } from '../chart-data/session-figures';
import type { Desk } from '../desk/desk';
import { getQuoteDisplay } from '../quotes/quote-display';
import type { WatchlistItem } from '../types';
import { tidy, toCents } from './tidy';

/** Returns the figures as the row shows them, so that an answer agrees with the screen. */
function describeRow(item: WatchlistItem, dayVolume: number | null) {
  const shown = getQuoteDisplay(item);
  const { primaryPrice: price, primaryChange: change } = shown;
  // The previous close is worked back from price and change so that the three agree: 118,819.55
  // with -4,806.48 gives 123,626.03. The item's own value is used only if one of the two is
  // missing.
  return {
    symbol: item.symbol,
    lastPrice: price,
    // For a pair, its price at midnight in New York.
    previousClose: price === null || change === null ? item.previousClose : tidy(price - change),
    change: tidy(change),
    changePercent: toCents(shown.primaryChangePercent),
    extendedHours: shown.showExtendedQuote
      ? {
          price: shown.secondaryPrice,
          change: tidy(shown.secondaryChange),
          changePercent: toCents(shown.secondaryChangePercent),
        }
      : null,
    volume: dayVolume,
    lastUpdate: item.lastUpdate,
    status: item.status,
    realtimeSource: item.realtimeSource,
    marketDataProvider: item.marketDataProvider,
    marketDataMode: item.marketDataMode,
    marketDataDelay: item.marketDataDelay,
  };
}

export function describeQuotes({ list, chart }: Desk) {
  // An item's `volume` is left aside, as it may not cover the day. Bars of the chart come first,
  // and `dayVolume` stands in if they give no sum.
  const volumeOf = ({ symbol, dayVolume }: WatchlistItem) =>
    sumVolume(dayBarsOf(chart.get(), symbol)) ?? dayVolume;
  // Sorts a copy, so the order in the desk stays as it is.
  return [...list.get().items.values()]
    .sort((first, second) => first.symbol.localeCompare(second.symbol))
    .map((item) => describeRow(item, volumeOf(item)));
}
