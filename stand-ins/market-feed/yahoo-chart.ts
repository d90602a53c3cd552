/*
 * Answers chart and spark requests from the generated market, in the envelopes of Yahoo's service.
 * A request is resolved to an instrument, an interval and a period, then read either as intraday
 * rows from the minute paths or as daily rows, which longer intervals merge. Both readers give
 * times in milliseconds with a bar or null, and these become parallel columns beside the metadata.
 * Refusals are thrown as ChartError, which the chart route turns into a reply.
 */
import { Router, type Request, type Response } from 'express';
import { MARKET_TIME_ZONE } from '../../app/shared/market-time';
import { sessionMinutes } from '../../app/shared/trading-calendar';
import { bucketsOf, datesBetween, phaseWindows, startOfMonths, startOfWeek } from './history';
import { firstTradeDate, yahooQuoteTypes, type Instrument } from './instruments';
import { joinBars, type Market } from './market';
import { minuteMs, type PriceBar } from './minute-trades';
import { dateAt, startOf } from './price-path';
import { addFalsePrint, findLoss } from './yahoo-flaws';
import {
  ChartError,
  checkKept,
  dailyIntervals,
  intradayIntervals,
  readPeriod,
  writePeriod,
  type Period,
} from './yahoo-period';

/**
 * A null bar still takes a place in the result: its time is listed, and each column has null
 * there.
 */
interface Row {
  at: number;
  bar: PriceBar | null;
}

function* readIntraday(
  market: Market,
  instrument: Instrument,
  minutes: number,
  { from, to }: Period,
  withExtended: boolean,
  now: number,
): Generator<Row> {
  for (const date of datesBetween(instrument, from, Math.min(to, now))) {
    const path = market.pathOf(instrument, date);
    for (const window of phaseWindows(instrument, path)) {
      if (window.phase !== 'regular' && !withExtended) continue;
      for (const { startsAt, endsAt, bar } of bucketsOf(instrument, path, window, minutes, now)) {
        // A bucket belongs to the period by its start alone. If from is 10:02, a bucket that
        // starts at 10:00 is left out, although most of it lies inside.
        if (startsAt < from || startsAt >= to) continue;
        // An open bar has the current time.
        const at = endsAt > now && minutes < 60 ? now : startsAt;
        // A minute without trades has an empty row in the regular session, and none outside it.
        if (!bar && window.phase !== 'regular') continue;
        // Only the bucket that opens the premarket gets the false print, so a period that starts
        // later that day does not show it.
        const isFirst =
          window.phase === 'pre' && startsAt === path.startsAt + window.start * minuteMs;
        yield { at, bar: bar && isFirst ? addFalsePrint(instrument, bar) : bar };
      }
    }
  }
}

/** The date shared by all days of one bar. */
function groupOf(interval: string, date: string): string {
  if (interval === '1d') return date;
  if (interval === '1mo') return startOfMonths(date, 1);
  // Both 5d and 1wk end here, so a 5d bar covers a week, not five sessions counted from the start
  // of the period. A new daily interval needs its own case above, or it becomes weekly too.
  return interval === '3mo' ? startOfMonths(date, 3) : startOfWeek(date);
}

function readDaily(
  market: Market,
  instrument: Instrument,
  interval: string,
  { from, to }: Period,
  now: number,
): Row[] {
  const rows = new Map<string, Row>();
  for (const date of datesBetween(instrument, from, Math.min(to, now))) {
    const { session, volume } = market.dayOf(instrument, date, now);
    // The session's open decides, not the date. If from is noon, a day that opened that morning is
    // left out, even from a weekly or monthly bar.
    if (!session || session.startsAt < from || session.startsAt >= to) continue;
    const group = groupOf(interval, date);
    const isOver = date < dateAt(instrument, now);
    const loss = interval === '1d' && isOver ? findLoss(instrument, date) : undefined;
    if (loss === 'row') continue;
    // Adds the day to what its group has so far. The map keeps a group at the place of its first
    // day, so replacing the entry does not reorder the rows.
    const bar = joinBars(rows.get(group)?.bar ?? null, { ...session, volume });
    // Daily bars are stamped with their open (in Tokyo midnight UTC), longer ones with the midnight
    // before.
    const opening = instrument.timeZone ? Date.parse(date) : session.startsAt;
    const at = interval === '1d' ? opening : startOf(instrument, group);
    // Lost prices keep their time with a null bar. This cannot wipe out earlier days of a group,
    // because losses apply only to 1d, where each group is a single date.
    rows.set(group, { at, bar: loss === 'prices' ? null : bar });
  }
  return [...rows.values()];
}

function describe(market: Market, instrument: Instrument, interval: string, now: number) {
  const { symbol, name, kind, timeZone = MARKET_TIME_ZONE } = instrument;
  const isCrypto = kind === 'crypto';
  // While there is no session, the price below falls back to the previous close, and high, low and
  // volume are undefined, so JSON leaves them out.
  const { trade, session, previousClose } = market.quote(instrument, now);
  const midnight = startOf(instrument, dateAt(instrument, now));
  // The date's midnight read as UTC, less its real midnight, is the offset. In New York's summer,
  // midnight is 04:00 UTC, so this gives -14400, which the next line names EDT.
  const offset = isCrypto ? 0 : (Date.parse(dateAt(instrument, now)) - midnight) / 1000;
  const timezone = isCrypto ? 'UTC' : offset === -4 * 3600 ? 'EDT' : 'EST';
  const seconds = (minute: number) => (midnight + minute * minuteMs) / 1000;
  const period = (start: number, end: number) => ({
    timezone,
    start: seconds(start),
    end: seconds(end),
    gmtoffset: offset,
  });
  const { premarketOpen, regularOpen, regularClose, extendedClose } = sessionMinutes;
  return {
    currency: instrument.timeZone ? 'JPY' : 'USD',
    symbol,
    exchangeName: isCrypto ? 'CCC' : 'NMS',
    instrumentType: yahooQuoteTypes[kind],
    firstTradeDate: startOf(instrument, firstTradeDate) / 1000,
    regularMarketTime: Math.floor(trade.at / 1000),
    hasPrePostMarketData: !isCrypto,
    gmtoffset: offset,
    timezone,
    exchangeTimezoneName: isCrypto ? 'UTC' : timeZone,
    regularMarketPrice: session?.close ?? previousClose,
    regularMarketDayHigh: session?.high,
    regularMarketDayLow: session?.low,
    regularMarketVolume: session?.volume,
    longName: name,
    shortName: name,
    chartPreviousClose: previousClose,
    previousClose,
    priceHint: trade.price < 1 ? 4 : 2,
    currentTradingPeriod: {
      pre: period(premarketOpen, regularOpen),
      regular: isCrypto ? period(0, 1440) : period(regularOpen, regularClose),
      post: period(regularClose, extendedClose),
    },
    dataGranularity: interval,
  };
}

function readChart(market: Market, symbol: string, request: Request, now: number) {
  const instrument = market.find(symbol.toUpperCase());
  if (!instrument) {
    throw new ChartError(404, 'Not Found', 'No data found, symbol may be delisted');
  }
  // Without a question mark, the split has no second part and the query is empty, so the defaults
  // apply.
  const query = new URLSearchParams(request.originalUrl.split('?')[1]);
  const interval = query.get('interval') ?? '1d';
  const intraday = intradayIntervals[interval];
  if (!intraday && !dailyIntervals.includes(interval)) {
    const valid = [...Object.keys(intradayIntervals), ...dailyIntervals].join(', ');
    const description = `Invalid input - interval=${interval} is not supported. Valid intervals: [${valid}]`;
    throw new ChartError(422, 'Unprocessable Entity', description);
  }
  const period = readPeriod(market, instrument, query, now);
  if (intraday) checkKept(interval, period, now);
  const withExtended = query.get('includePrePost') === 'true';
  const rows = intraday
    ? [...readIntraday(market, instrument, intraday.minutes, period, withExtended, now)]
    : readDaily(market, instrument, interval, period, now);
  const days = [...datesBetween(instrument, period.from, period.to)];
  // The volumes cover whole days, including minutes still ahead. So a period that ends before
  // today's first trade gives a chart without rows, and only one whose days have no volume at all
  // is an error.
  if (days.every((date) => !market.pathOf(instrument, date).volumes.some(Boolean))) {
    const description = `Data doesn't exist for ${writePeriod(period)}`;
    throw new ChartError(400, 'Bad Request', description);
  }
  const column = (name: 'open' | 'high' | 'low' | 'close' | 'volume') =>
    rows.map(({ bar }) => bar?.[name] ?? null);
  const columns = {
    open: column('open'),
    high: column('high'),
    low: column('low'),
    close: column('close'),
    volume: column('volume'),
  };
  // The quote list has one object even without rows, because the spark route reads its first
  // entry. Adjusted closes are the plain closes.
  return {
    meta: describe(market, instrument, interval, now),
    // Without rows, the real service omits the lists.
    ...(rows.length > 0 && { timestamp: rows.map(({ at }) => Math.floor(at / 1000)) }),
    indicators: {
      quote: [rows.length > 0 ? columns : {}],
      ...(!intraday && { adjclose: [{ adjclose: columns.close }] }),
    },
  };
}

/** Yahoo's chart service, with its limits and errors. */
export function yahooChartRoutes(market: Market, now: () => number): Router {
  const router = Router();
  router.get('/v8/finance/chart/:symbol', (request: Request, response: Response) => {
    try {
      const chart = readChart(market, request.params['symbol'] as string, request, now());
      response.json({ chart: { result: [chart], error: null } });
    } catch (error) {
      // Other errors go on to Express, so a bug is not reported as a refused request.
      if (!(error instanceof ChartError)) throw error;
      const { status, code, message: description } = error;
      response.status(status).json({ chart: { result: null, error: { code, description } } });
    }
  });
  // Closes of several symbols. Unknown ones are omitted.
  router.get('/v7/finance/spark', (request: Request, response: Response) => {
    const symbols = (request.query['symbols'] as string).split(',');
    if (symbols.length > 20) {
      const description = 'Number of symbols needs to be less than or equal to 20';
      response
        .status(400)
        .json({ spark: { result: null, error: { code: 'Bad Request', description } } });
      return;
    }
    // All symbols share the interval and period of the one query. The filter calls market.find
    // detached from its object, so that method must work without it.
    const result = symbols.filter(market.find).map((symbol) => {
      const { indicators, ...chart } = readChart(market, symbol, request, now());
      const { close } = indicators.quote[0] as { close?: unknown };
      return { symbol, response: [{ ...chart, indicators: { quote: [{ close }] } }] };
    });
    response.json({ spark: { result, error: null } });
  });
  return router;
}
