import { etDateOf } from '../../../shared/market-time';
import { tickOf } from '../../../shared/price-decimals';
import { isRegularSession } from '../../../shared/trading-calendar';
import { isFigure } from '../../foundation/format';
import type { PriceSample } from '../desk/desk';
import { noSummary } from '../list/items';
import { lastCompletedSessionDate } from '../market-day';
import type { QuoteUpdate, RegularSessionSummary, WatchlistItem } from '../types';
import { describeUpdate, isOvertaken } from './is-overtaken';
import { isPremarketQuote, quoteSessionOf } from './quote-fields';
import { recordPrice } from './recent-prices';

const ifPositive = (value: number | null) => (isFigure(value) && value > 0 ? value : null);

const percentOf = (change: number | null, base: number | null) =>
  change !== null && base ? (change / base) * 100 : null;

/** Yahoo's prices are single-precision floats, so the last digits of a difference are noise. */
const FLOAT_DIGITS = 7;
const FLOAT_NOISE = 5e-7;

/**
 * Returns the known close if the reported one differs only by noise. Otherwise each price would
 * change the stored list.
 */
function stabilizeClose(reported: number | null, known: number | null): number | null {
  if (reported === null) return null;
  const isKnown = known !== null && Math.abs(reported - known) <= FLOAT_NOISE * known;
  // Not fewer than to the cent, which bars report exactly.
  const digits = Math.max(FLOAT_DIGITS, Math.trunc(reported).toString().length + 2);
  return isKnown ? known : Number(reported.toPrecision(digits));
}

/** Sources round a close differently, so it may differ by a cent. */
const isSameClose = (first: number, second: number) =>
  Math.abs(first - second) < 1.5 * tickOf(first);

/**
 * Rescales the last session to today's prices, since after a split or a dividend the source reports
 * another last close than the day before. The session's change in percent stays.
 */
function rescaleSession(item: WatchlistItem, lastClose: number): WatchlistItem {
  const { regularSessionPrice: price, regularSessionPreviousClose: previousClose } = item;
  if (!price || !previousClose || isSameClose(lastClose, price)) return item;
  const rescaled = previousClose * (lastClose / price);
  return {
    ...item,
    regularSessionPrice: lastClose,
    regularSessionPreviousClose: rescaled,
    regularSessionChange: lastClose - rescaled,
  };
}

/**
 * Returns the regular session before an extended-hours quote. If the quote doesn't include it, the
 * row's summary is kept while no later session has ended.
 */
function summarize(
  item: WatchlistItem,
  regularPrice: number | null,
  previousClose: number | null,
  date: string,
): RegularSessionSummary {
  if (regularPrice !== null && previousClose !== null) {
    const change = regularPrice - previousClose;
    return {
      regularSessionPrice: regularPrice,
      regularSessionPreviousClose: previousClose,
      regularSessionChange: change,
      regularSessionChangePercent: percentOf(change, previousClose),
      regularSessionDate: date,
    };
  }
  return item.regularSessionDate === date ? item : noSummary;
}

/**
 * The volume that the row knows, unless it is another day's. During the regular session it grows, so
 * only the provider's own counts.
 */
function keepDayVolume(item: WatchlistItem, isoDate: string): number | null {
  const isSameDay = item.lastUpdate !== null && etDateOf(item.lastUpdate) === etDateOf(isoDate);
  return isSameDay && !isRegularSession(Date.parse(isoDate)) ? item.dayVolume : null;
}

/** Applies a price to its row. Ignores an invalid one, and one that is older than the row's. */
export function applyQuoteUpdate(
  recentPrices: Map<string, PriceSample[]>,
  item: WatchlistItem,
  update: QuoteUpdate,
  now = Date.now(),
): WatchlistItem {
  const { price, isoDate, marketData: quote } = update;
  if (!Number.isFinite(price)) return item;
  const known = {
    isoDate: item.lastUpdate ?? '',
    realtimeSource: item.realtimeSource,
    provider: item.marketDataProvider,
  };
  if (isOvertaken(describeUpdate(update), known)) {
    const isLive = update.realtimeSource === 'bar';
    return isLive && update.volume !== null ? { ...item, volume: update.volume } : item;
  }

  const isExtended = quoteSessionOf(quote.marketHours) === 'extended';
  const afterHoursChange = isExtended ? quote.afterHoursChange : null;
  const regularPrice = isExtended
    ? stabilizeClose(
        ifPositive(quote.regularMarketPrice) ??
          ifPositive(afterHoursChange === null ? null : price - afterHoursChange),
        item.regularSessionPrice,
      )
    : null;

  /**
   * After-hours changes are kept within the same session only: the premarket starts without any.
   */
  const sameSession = isExtended && quote.marketHours === item.marketHours ? item : null;

  const impliedClose = ifPositive(quote.quoteChange === null ? null : price - quote.quoteChange);
  const reportedClose = stabilizeClose(
    ifPositive(update.candidatePrevClose) ?? impliedClose,
    item.previousClose,
  );
  const previousClose = reportedClose ?? item.previousClose;

  // Before the open, the regular price is the previous close, which isn't enough for a summary.
  const sessionDate = lastCompletedSessionDate(now);
  const isPreviousClose =
    regularPrice !== null &&
    previousClose !== null &&
    sessionDate !== etDateOf(now) &&
    isSameClose(regularPrice, previousClose);
  const sessionPrice = isPreviousClose ? null : regularPrice;
  const lastSession =
    reportedClose !== null && isPremarketQuote(quote.marketHours)
      ? rescaleSession(item, reportedClose)
      : item;
  // After the close, the day's change is that of the regular session.
  const dayPrice = afterHoursChange === null ? price : (sessionPrice ?? price);
  const change = previousClose === null ? null : dayPrice - previousClose;

  return {
    ...item,
    ...summarize(lastSession, sessionPrice, previousClose, sessionDate),
    lastPrice: price,
    lastPriceDelta:
      recordPrice(recentPrices, item.symbol, { timestamp: Date.parse(isoDate), price }) ??
      item.lastPriceDelta,
    previousClose,
    // A stream may start with an earlier day's last price, whose previous close is older, too.
    previousCloseDate: reportedClose === null ? item.previousCloseDate : etDateOf(isoDate),
    change: quote.quoteChange ?? change ?? item.change,
    changePercent:
      quote.quoteChangePercent ??
      percentOf(quote.quoteChange, impliedClose) ??
      percentOf(change, previousClose) ??
      item.changePercent,
    afterHoursChange: afterHoursChange ?? sameSession?.afterHoursChange ?? null,
    afterHoursChangePercent:
      (isExtended ? quote.afterHoursChangePercent : null) ??
      percentOf(afterHoursChange, regularPrice) ??
      sameSession?.afterHoursChangePercent ??
      null,
    marketHours: quote.marketHours ?? (isRegularSession(now) ? 'regular' : item.marketHours),
    volume: update.volume ?? item.volume,
    dayVolume: quote.dayVolume ?? keepDayVolume(item, isoDate),
    lastUpdate: isoDate,
    realtimeSource: update.realtimeSource,
    marketDataProvider: quote.provider ?? item.marketDataProvider,
    marketDataMode: quote.dataMode ?? item.marketDataMode,
    marketDataDelay: quote.dataDelay ?? item.marketDataDelay,
    status: 'streaming',
  };
}
