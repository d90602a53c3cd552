/** Client of Yahoo Finance's chart service, used if the fetcher script is missing. */
import * as z from 'zod';
import { AppError, errorMessage } from '../../shared/errors';
import { UNSUPPORTED_SYMBOL } from '../../shared/historical-bars';
import { etDateOf, etToInstant } from '../../shared/market-time';
import type { MarketBar } from '../../shared/market-bars';
import { isCryptoPair } from '../../shared/symbols';
import { normalizeBar } from '../normalizers';
import type { YahooInterval } from './yahoo-intervals';

/** Applies to each request; a fetch makes up to two. */
const TIMEOUT_MS = 15_000;
const HOUR = 3600;
const DAY = 86_400;

/** Time zones of exchanges with New York's trading hours. */
const timeZones = ['America/New_York', 'America/Toronto'];

/**
 * A column missing from the answer parses as an empty array, so reading a row of it gives
 * undefined instead of throwing.
 */
const column = z.array(z.number().nullable()).default([]);
const chartSchema = z.object({
  chart: z.object({
    result: z
      .array(
        z.object({
          meta: z.object({ exchangeTimezoneName: z.string().nullish() }).optional(),
          timestamp: z.array(z.number()).default([]),
          indicators: z.object({
            quote: z.array(
              z.object({ open: column, high: column, low: column, close: column, volume: column }),
            ),
          }),
        }),
      )
      .nullish(),
    error: z.object({ code: z.string().nullish(), description: z.string().nullish() }).nullish(),
  }),
});
type Chart = z.output<typeof chartSchema>['chart'];

export interface ChartRequest {
  base: string;
  symbol: string;
  interval: YahooInterval;
  extendedHours: boolean;
  /** Start and end in epoch seconds, or the number of days until now. */
  span: { from: number; to: number } | { days: number };
  signal?: AbortSignal | undefined;
}

/**
 * Only a final `.A` or `.B` is rewritten, so `BRK.B` becomes `BRK-B` while `SHOP.TO` keeps its
 * dot. A span of `{ days: 5 }` becomes `range=5d`; the other form becomes `period1` and `period2`.
 */
function buildAddress({ base, symbol, interval, extendedHours, span }: ChartRequest): string {
  // Yahoo separates a share class with a hyphen, and an exchange with a dot.
  const name = encodeURIComponent(symbol.replace(/\.([AB])$/, '-$1'));
  const query = new URLSearchParams({
    ...('days' in span
      ? { range: `${span.days}d` }
      : { period1: String(span.from), period2: String(span.to) }),
    interval: interval.name,
    includePrePost: String(extendedHours),
    events: 'history',
    lang: 'en-US',
    region: 'US',
  });
  return `${base}/${name}?${query.toString()}`;
}

async function requestChart(request: ChartRequest): Promise<Chart> {
  // The limit also covers reading the body, because fetch stays bound to its signal until the body
  // is complete.
  const limit = AbortSignal.timeout(TIMEOUT_MS);
  const response = await fetch(buildAddress(request), {
    headers: { Accept: 'application/json', 'User-Agent': 'Mozilla/5.0' },
    signal: request.signal ? AbortSignal.any([request.signal, limit]) : limit,
  });
  const body = await response.text();
  let answer: unknown;
  try {
    answer = JSON.parse(body);
  } catch (error) {
    throw new Error(`YF returned invalid JSON: ${errorMessage(error, 'unreadable')}`, {
      cause: error,
    });
  }
  // A mismatch isn't thrown here: the HTTP status and the service's own error are checked first,
  // since they tell more than a failed parse. After a mismatch `data` is undefined, and so is
  // `problem`.
  const { success, data } = chartSchema.safeParse(answer);
  const problem = data?.chart.error;
  if (!response.ok) {
    // `||` lets an empty description fall through to the start of the body.
    const detail = problem?.description || body.slice(0, 240);
    throw new Error(`YF chart request failed with HTTP ${response.status}: ${detail}`);
  }
  if (problem) throw new Error(problem.description || problem.code || 'YF chart request failed.');
  if (!success) throw new Error("YF sent an answer that can't be read.");
  return data.chart;
}

/** Returns the bars, and the number of rows including those without prices. */
export async function fetchYahooChart(
  request: ChartRequest,
): Promise<{ bars: MarketBar[]; rows: number }> {
  // A null or empty result isn't an error: it ends as no bars and zero rows.
  const [result] = (await requestChart(request)).result ?? [];
  // An answer without a zone counts as New York and passes the check below.
  const zone = result?.meta?.exchangeTimezoneName ?? timeZones[0]!;
  if (!isCryptoPair(request.symbol) && !timeZones.includes(zone)) {
    throw new AppError(
      `${request.symbol} trades outside New York's hours. Only symbols of the US market have charts here.`,
      { code: UNSUPPORTED_SYMBOL },
    );
  }
  const quote = result?.indicators.quote[0];
  const times = result?.timestamp ?? [];
  // The columns run parallel to the timestamps, so one index picks the values of one bar.
  const bars = times.map((time, row) =>
    normalizeBar({
      time: startOfBar(time, request),
      open: quote?.open[row],
      high: quote?.high[row],
      low: quote?.low[row],
      close: quote?.close[row],
      volume: quote?.volume[row],
    }),
  );
  return { bars: bars.filter((bar) => bar !== null), rows: times.length };
}

/**
 * Takes and returns epoch seconds. Below an hour the time is rounded down to the interval: with
 * 300 seconds, 1704207725 becomes 1704207600.
 */
function startOfBar(time: number, { interval, symbol }: ChartRequest): number {
  // The open bar has the time of its last trade.
  if (interval.seconds < HOUR) return time - (time % interval.seconds);
  // Bars of 60 and 90 minutes keep their time: rounded down to the hour, one that starts with the
  // session at 09:30 would move to 09:00.
  if (interval.seconds < DAY) return time;
  const start = isCryptoPair(symbol)
    ? // Crypto days are UTC days.
      etToInstant(new Date(time * 1000).toISOString().slice(0, 10))
    : etToInstant(etDateOf(time * 1000) ?? '', '09:30');
  // `etToInstant` gives milliseconds; if it returns null, the time stays as received.
  return start === null ? time : start / 1000;
}
