/*
 * Answers HTTP requests for historical price bars, computed from the simulated market on demand.
 * After the key check, the query becomes a `BarsRequest`, and a generator makes bars symbol by
 * symbol until the page is full. Prices stay split-adjusted and volumes market-wide until each bar
 * is written, which applies the feed's share and undoes the split if asked. Nothing is kept
 * between requests: the page token alone says where to resume, so symbols and bars must come in
 * the same order each time.
 */
import { Router, type RequestHandler } from 'express';
import { etDateOf, etToInstant } from '../../app/shared/market-time';
import { bucketsOf, datesBetween, startOfMonths, startOfWeek } from './history';
import type { Instrument } from './instruments';
import { joinBars, type Market } from './market';
import { roundPrice, type PriceBar } from './minute-trades';
import { dateAt, startOf } from './price-path';
import { minutesPerDay } from './day-shape';

/** IEX, the free data feed: its share of the market's volume, and its hours. */
const feeds: Record<string, { share: number; opens: number; closes: number }> = {
  sip: { share: 1, opens: 0, closes: minutesPerDay },
  iex: { share: 0.03, opens: 8 * 60, closes: 17 * 60 },
};
const maxBarsPerPage = 10_000;

interface BarsRequest {
  from: number;
  to: number;
  timeframe: Timeframe;
  feed: { share: number; opens: number; closes: number };
  splitAdjusted: boolean;
}

/**
 * Bars of minutes are cut from a single day, so they never cross midnight, while the other units
 * are joined from whole days.
 */
type Timeframe = { minutes: number } | { unit: 'Day' | 'Week' | 'Month'; count: number };

class BarsError extends Error {}

function readTimeframe(text: string): Timeframe {
  // If nothing matches, `unit` is undefined and `count` is NaN, so no branch returns and the throw
  // below is reached. `4H` gives 240 minutes, but `60Min` is refused and must be written `1Hour`.
  const [, digits, unit] = /^(\d+)(Min|T|Hour|H|Day|D|Week|W|Month|M)$/.exec(text) ?? [];
  const count = Number(digits);
  if (unit === 'Min' || unit === 'T') {
    if (count >= 1 && count <= 59) return { minutes: count };
  } else if (unit === 'Hour' || unit === 'H') {
    if (count >= 1 && count <= 23) return { minutes: count * 60 };
  } else if (unit === 'Day' || unit === 'D') {
    if (count === 1) return { unit: 'Day', count };
  } else if (unit === 'Week' || unit === 'W') {
    if (count === 1) return { unit: 'Week', count };
  } else if (unit && [1, 2, 3, 4, 6, 12].includes(count)) return { unit: 'Month', count };
  throw new BarsError(`invalid timeframe: ${text}`);
}

/** Parses RFC 3339, or a date alone, which means midnight in New York. */
function readInstant(query: URLSearchParams, name: string, fallback: number): number {
  const text = query.get(name);
  if (text === null) return fallback;
  const instant = etToInstant(text) ?? Date.parse(text);
  if (Number.isNaN(instant)) throw new BarsError(`invalid ${name}: ${text}`);
  return instant;
}

function groupOf(timeframe: Exclude<Timeframe, { minutes: number }>, date: string): string {
  if (timeframe.unit === 'Day') return date;
  return timeframe.unit === 'Week' ? startOfWeek(date) : startOfMonths(date, timeframe.count);
}

function* readBars(
  market: Market,
  instrument: Instrument,
  { from, to, timeframe, feed }: BarsRequest,
  now: number,
): Generator<PriceBar> {
  let group: PriceBar | null = null;
  // `datesBetween` leaves out its end, so 1 ms is added to keep a day that starts exactly at `to`.
  for (const date of datesBetween(instrument, from, Math.min(to + 1, now))) {
    const path = market.pathOf(instrument, date);
    if ('minutes' in timeframe) {
      // Buckets count from midnight, not from the opening: with 60 minutes, the bar that contains
      // 9:30 starts at 9:00.
      const window = { start: 0, end: minutesPerDay };
      for (const { bar, startsAt } of bucketsOf(instrument, path, window, timeframe.minutes, now)) {
        const minute = (startsAt - path.startsAt) / 60_000;
        // The bar's start alone decides: on `iex`, a bar from 16:59 is kept and one from 17:00 is
        // dropped. Daily and longer bars ignore these hours.
        const isSeen = minute >= feed.opens && minute < feed.closes;
        if (bar && isSeen && startsAt >= from && startsAt <= to) yield { ...bar, startsAt };
      }
      continue;
    }
    const { session, volume } = market.dayOf(instrument, date, now);
    if (!session) continue;
    const startsAt = startOf(instrument, groupOf(timeframe, date));
    if (group && group.startsAt !== startsAt) {
      yield group;
      group = null;
    }
    // A period that began before `from` is left out whole instead of being returned in part: from
    // a Wednesday, weekly bars begin with the next Monday. A resumed page starts at its group's
    // first day, so that group is rebuilt in full.
    if (startsAt >= from) group = joinBars(group, { ...session, volume, startsAt });
  }
  if (group) yield group;
}

/** A bar in the API's format: `n` is the number of trades, `vw` the volume-weighted price. */
function writeBar(bar: PriceBar, instrument: Instrument, request: BarsRequest) {
  const { split } = instrument;
  const isBeforeSplit = split && dateAt(instrument, bar.startsAt) < split.date;
  // With a ratio of 10, an unadjusted bar from before the split shows a price of 120 as 1200, and
  // 1,000,000 shares on `iex` as 1,000,000 × 0.03 / 10 = 3000, in 34 trades.
  const ratio = isBeforeSplit && !request.splitAdjusted ? split.ratio : 1;
  const price = (value: number) => roundPrice(value * ratio);
  const volume = Math.max(1, Math.round((bar.volume * request.feed.share) / ratio));
  return {
    t: new Date(bar.startsAt).toISOString().replace('.000', ''),
    o: price(bar.open),
    h: price(bar.high),
    l: price(bar.low),
    c: price(bar.close),
    v: volume,
    n: Math.ceil(volume / 90),
    vw: price((bar.high + bar.low + bar.close) / 3),
  };
}

/** Only stocks and funds. Alpaca writes share classes with a dot. */
export function findAlpacaAsset(market: Market, symbol: string): Instrument | null {
  const instrument = market.find(symbol.replace('.', '-'));
  return instrument?.kind === 'stock' || instrument?.kind === 'fund' ? instrument : null;
}

/** One page of bars: symbol by symbol, each in time order. */
function readPage(market: Market, symbols: string[], query: URLSearchParams, now: number) {
  const choose = (name: string, choices: string[]) => {
    const value = query.get(name) ?? choices[0]!;
    if (!choices.includes(value)) throw new BarsError(`invalid ${name}: ${value}`);
    return value;
  };
  // The first choice is the default, so the order of the keys in `feeds` makes it `sip`.
  const feed = feeds[choose('feed', Object.keys(feeds))]!;
  const adjustment = choose('adjustment', ['raw', 'split', 'dividend', 'all']);
  choose('sort', ['asc']);
  const limit = Number(query.get('limit') ?? 1000);
  // Written as a negation so that NaN, from a limit that is not a number, is refused too.
  if (!(limit >= 1 && limit <= maxBarsPerPage)) throw new BarsError('invalid limit');
  const request: BarsRequest = {
    timeframe: readTimeframe(query.get('timeframe') ?? ''),
    from: readInstant(query, 'start', etToInstant(etDateOf(now)!)!),
    to: readInstant(query, 'end', now),
    feed,
    splitAdjusted: adjustment === 'split' || adjustment === 'all',
  };
  if (request.from > request.to) throw new BarsError('end should not be before start');

  const token = Buffer.from(query.get('page_token') ?? '', 'base64').toString();
  const [firstSymbol = '', resumeAt] = token.split('|');
  if (token && !(Number(resumeAt) > 0)) throw new BarsError('invalid page_token');

  const bars: Record<string, ReturnType<typeof writeBar>[]> = {};
  let count = 0;
  // Sorting lets the comparison below skip the symbols that earlier pages finished, whatever order
  // the client lists them in.
  for (const symbol of [...new Set(symbols)].sort()) {
    const instrument = findAlpacaAsset(market, symbol);
    // An unknown ticker returns no bars rather than an error.
    if (!instrument || symbol < firstSymbol) continue;
    const from = symbol === firstSymbol ? Number(resumeAt) : request.from;
    for (const bar of readBars(market, instrument, { ...request, from }, now)) {
      // Reading one bar beyond the limit proves that another page exists. With a limit of 2, the
      // third bar finds `count` at 2 and is named in the token instead of being sent.
      if (count++ === limit) {
        const next = Buffer.from(`${symbol}|${bar.startsAt}`).toString('base64');
        return { bars, next_page_token: next };
      }
      (bars[symbol] ??= []).push(writeBar(bar, instrument, request));
    }
  }
  return { bars, next_page_token: null };
}

const checkKeys: RequestHandler = (request, response, next) => {
  if (request.get('APCA-API-KEY-ID') && request.get('APCA-API-SECRET-KEY')) next();
  else response.status(403).json({ message: 'forbidden.' });
};

/** Alpaca's historical bars API. Accepts any pair of keys. */
export function alpacaBarsRoutes(market: Market, now: () => number): Router {
  const answerBars: RequestHandler<{ symbol?: string }> = (request, response) => {
    const query = new URLSearchParams(request.originalUrl.split('?')[1]);
    const { symbol } = request.params;
    try {
      const symbols = symbol ? [symbol] : (query.get('symbols') ?? '').split(',').filter(Boolean);
      if (symbols.length === 0) throw new BarsError('symbols is required');
      const page = readPage(market, symbols, query, now());
      // A symbol in the path gets a plain list, or null without bars; otherwise `bars` is keyed by
      // symbol and lacks those without any.
      response.json(symbol ? { ...page, bars: page.bars[symbol] ?? null, symbol } : page);
    } catch (error) {
      if (!(error instanceof BarsError)) throw error;
      response.status(400).json({ message: error.message });
    }
  };
  const router = Router();
  // Must be registered before the routes, or they would answer without keys.
  router.use('/v2/stocks', checkKeys);
  router.get('/v2/stocks/bars', answerBars);
  router.get('/v2/stocks/:symbol/bars', answerBars);
  return router;
}
