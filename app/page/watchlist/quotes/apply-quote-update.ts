import { etDateOf } from '../../../shared/market-time';
import { tickOf } from '../../../shared/price-decimals';
import { isRegularSession } from '../../../shared/trading-calendar';
import { isFigure } from '../../foundation/format';
import type { PriceSample } from '../desk/desk';
import { lastCompletedSessionDate } from '../market-day';
import type { QuoteUpdate, RegularSessionSummary, WatchlistItem } from '../types';
import { isPremarketQuote, quoteSessionOf } from './quote-fields';
import { recordPrice } from './recent-prices';

const ifPositive = (value: number | null) => (isFigure(value) && value > 0 ? value : null);

const percentOf = (change: number | null, base: number | null) =>
  change !== null && base ? (change / base) * 100 : null;

/** Yahoo's prices are single-precision floats: of a difference of two, the last digits are noise. */
const FLOAT_DIGITS = 7;
const FLOAT_NOISE = 5e-7;

/** A close that is told again with each price stays the same number, or the list would be stored anew. */
function settleClose(told: number | null, known: number | null): number | null {
  if (told === null) return null;
  const isKnown = known !== null && Math.abs(told - known) <= FLOAT_NOISE * known;
  return isKnown ? known : Number(told.toPrecision(FLOAT_DIGITS));
}

/** Sources round a close in different ways, so that it may be off by a cent. */
const isSameClose = (first: number, second: number) =>
  Math.abs(first - second) < 1.5 * tickOf(first);

/**
 * Puts the known session onto the scale of today's prices: after a split or a dividend, the source
 * names another last close than it did yesterday. What the session gained in percent stays.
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
 * The session that a quote of the extended hours looks back on. Without one, what the row knows holds
 * as long as no other session has ended.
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
  const isKnown = item.regularSessionDate === date;
  return {
    regularSessionPrice: isKnown ? item.regularSessionPrice : null,
    regularSessionPreviousClose: isKnown ? item.regularSessionPreviousClose : null,
    regularSessionChange: isKnown ? item.regularSessionChange : null,
    regularSessionChangePercent: isKnown ? item.regularSessionChangePercent : null,
    regularSessionDate: isKnown ? item.regularSessionDate : null,
  };
}

/** Puts a price into its row. One that is no number, or fetched and overtaken, changes nothing. */
export function applyQuoteUpdate(
  recentPrices: Map<string, PriceSample[]>,
  item: WatchlistItem,
  update: QuoteUpdate,
  now = Date.now(),
): WatchlistItem {
  const { price, isoDate, marketData: quote } = update;
  const timestamp = Date.parse(isoDate);
  const isOvertaken =
    update.realtimeSource === 'snapshot' && timestamp < Date.parse(item.lastUpdate ?? '');
  if (!Number.isFinite(price) || isOvertaken) return item;

  const isExtended = quoteSessionOf(quote.marketHours) === 'extended';
  const afterHoursChange = isExtended ? quote.afterHoursChange : null;
  const regularPrice = isExtended
    ? settleClose(
        ifPositive(quote.regularMarketPrice) ??
          ifPositive(afterHoursChange === null ? null : price - afterHoursChange),
        item.regularSessionPrice,
      )
    : null;

  /** What was told before holds in the same session only: the premarket begins anew. */
  const ofSession = isExtended && quote.marketHours === item.marketHours ? item : null;

  const impliedClose = ifPositive(quote.quoteChange === null ? null : price - quote.quoteChange);
  const toldClose = settleClose(
    ifPositive(update.candidatePrevClose) ?? impliedClose,
    item.previousClose,
  );
  const previousClose = toldClose ?? item.previousClose;

  // Before the open the last close is the previous one, and tells nothing of its session.
  const sessionDate = lastCompletedSessionDate(now);
  const isPreviousClose =
    regularPrice !== null &&
    previousClose !== null &&
    sessionDate !== etDateOf(now) &&
    isSameClose(regularPrice, previousClose);
  const sessionPrice = isPreviousClose ? null : regularPrice;
  const lastSession =
    toldClose !== null && isPremarketQuote(quote.marketHours)
      ? rescaleSession(item, toldClose)
      : item;
  // After the close the day's change is that of the session.
  const dayPrice = afterHoursChange === null ? price : (sessionPrice ?? price);
  const change = previousClose === null ? null : dayPrice - previousClose;

  return {
    ...item,
    ...summarize(lastSession, sessionPrice, previousClose, sessionDate),
    lastPrice: price,
    lastPriceDelta:
      recordPrice(recentPrices, item.symbol, { timestamp, price }) ?? item.lastPriceDelta,
    previousClose,
    previousCloseDate: toldClose === null ? item.previousCloseDate : etDateOf(now),
    change: quote.quoteChange ?? change ?? item.change,
    changePercent:
      quote.quoteChangePercent ??
      percentOf(quote.quoteChange, impliedClose) ??
      percentOf(change, previousClose) ??
      item.changePercent,
    afterHoursChange: afterHoursChange ?? ofSession?.afterHoursChange ?? null,
    afterHoursChangePercent:
      (isExtended ? quote.afterHoursChangePercent : null) ??
      percentOf(afterHoursChange, regularPrice) ??
      ofSession?.afterHoursChangePercent ??
      null,
    marketHours: quote.marketHours ?? (isRegularSession(now) ? 'regular' : item.marketHours),
    volume: update.volume ?? item.volume,
    lastUpdate: isoDate,
    realtimeSource: update.realtimeSource,
    marketDataProvider: quote.provider ?? item.marketDataProvider,
    marketDataMode: quote.dataMode ?? item.marketDataMode,
    marketDataDelay: quote.dataDelay ?? item.marketDataDelay,
    status: 'streaming',
  };
}
