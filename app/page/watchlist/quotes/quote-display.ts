/*
 * Chooses which of a row's stored figures to show. In the regular session, or without a current
 * regular close, the last price comes first; otherwise the close does, with the move since then
 * beside it. Nothing is stored, so the result depends on the row and `now` alone.
 */
import { isRegularSession } from '../../../shared/trading-calendar';
import { lastCompletedSessionDate } from '../market-day';
import type { WatchlistItem } from '../types';
import { quoteSessionOf } from './quote-fields';

/** The figures of a row: the regular session's, and beside them the change since its close. */
export interface QuoteDisplay {
  primaryPrice: number | null;
  primaryChange: number | null;
  primaryChangePercent: number | null;
  secondaryPrice: number | null;
  secondaryChange: number | null;
  secondaryChangePercent: number | null;
  /** Whether the secondary figures are shown. */
  showExtendedQuote: boolean;
}

export function getQuoteDisplay(item: WatchlistItem, now = Date.now()): QuoteDisplay {
  const { lastPrice, afterHoursChange, afterHoursChangePercent } = item;
  // A row may have been stored before later sessions.
  const isLatest = item.regularSessionDate === lastCompletedSessionDate(now);
  const regularSessionPrice = isLatest ? item.regularSessionPrice : null;
  // The quote's own hours win over the clock, which can't tell `closed` from `extended`.
  const session =
    quoteSessionOf(item.marketHours) ?? (isRegularSession(now) ? 'regular' : 'extended');

  if (regularSessionPrice === null || session === 'regular') {
    // In the regular session, a leftover after-hours percentage stays hidden.
    const secondaryChangePercent = session === 'extended' ? afterHoursChangePercent : null;
    return {
      primaryPrice: lastPrice,
      primaryChange: item.change,
      primaryChangePercent: item.changePercent,
      secondaryPrice: null,
      secondaryChange: null,
      secondaryChangePercent,
      showExtendedQuote: secondaryChangePercent !== null,
    };
  }

  const difference = lastPrice === null ? null : lastPrice - regularSessionPrice;
  // Reported figures win over calculated ones: 101 after a close of 100 gives 1 and 1%.
  const secondaryChange = afterHoursChange ?? difference;
  // A close of zero would make the percentage infinite or NaN.
  const hasBase = secondaryChange !== null && regularSessionPrice !== 0;
  const secondaryChangePercent =
    afterHoursChangePercent ?? (hasBase ? (secondaryChange / regularSessionPrice) * 100 : null);
  return {
    primaryPrice: regularSessionPrice,
    primaryChange: item.regularSessionChange,
    primaryChangePercent: item.regularSessionChangePercent,
    secondaryPrice: lastPrice,
    secondaryChange,
    secondaryChangePercent,
    showExtendedQuote: lastPrice !== null || secondaryChangePercent !== null,
  };
}
