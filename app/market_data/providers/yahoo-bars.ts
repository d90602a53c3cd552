/** Fetches historical bars directly from Yahoo's chart service, without the fetcher script. */
import { parseCalendarDate } from '../../shared/calendar-dates';
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import type { MarketBar } from '../../shared/market-bars';
import { etDateOf, etToInstant } from '../../shared/market-time';
import { barClockWindow } from '../../shared/session-window';
import { normalizeSymbol } from '../../shared/symbols';
import { readYahooChartConfig } from './config';
import { fetchYahooChart, type ChartRequest } from './yahoo-chart';
import { findYahooInterval, type YahooInterval } from './yahoo-intervals';

const DAY = 86_400;
const DAY_MS = DAY * 1000;
/** An empty reply is retried with a number of days instead of dates, up to these limits. */
const MAX_MINUTE_DAYS = 8;
const MAX_INTRADAY_DAYS = 60;

/** Part of each day, in Eastern Time. */
interface Window {
  start: string;
  end: string;
}

/**
 * Times in the request win, each on its own. Blank ones count as absent, so the usual hours for
 * the symbol and bar size fill in.
 */
function chooseWindow(
  { startTime, endTime, extendedHours }: HistoricalBarsRequest,
  symbol: string,
  interval: YahooInterval,
): Window {
  const usual = barClockWindow(symbol, interval.barSize, Boolean(extendedHours));
  return {
    start: startTime?.trim() || usual.startTime,
    end: endTime?.trim() || usual.endTime,
  };
}

/**
 * Stops at an unreadable date or time, naming it in the message, before it can reach a request or
 * a comparison.
 */
function toSeconds(date: string, time: string): number {
  const instant = etToInstant(date, time);
  if (instant === null) throw new Error(`Invalid YF date/time: ${date} ${time}`.trim());
  return instant / 1000;
}

/**
 * Identifies the aggregated bar that contains a time: its start in epoch seconds, or a day number
 * for bars longer than a day. Null outside the day's window.
 */
function findBucket(seconds: number, { barSeconds }: YahooInterval, window: Window): number | null {
  if (barSeconds > DAY) {
    // Weeks start on Monday, but 1970 started on a Thursday.
    const day = Math.floor(seconds / DAY) + 3;
    // Thursday, 1 January 1970 is day 0 + 3 = 3 and goes to 0, as does Sunday the 4th with 6.
    // Monday the 5th is 4 + 3 = 7 and opens the next week.
    return day - (day % (barSeconds / DAY));
  }
  const date = etDateOf(seconds * 1000) ?? '';
  // Worked out for the bar's own date, so that bars are counted from the local opening time even
  // if daylight saving changes within the range.
  const start = toSeconds(date, window.start);
  // The start belongs to the window and the end doesn't: with an end of 16:00, a bar that starts
  // at 16:00 is left out.
  if (seconds < start || seconds >= toSeconds(date, window.end)) return null;
  // With 2-hour bars from 09:30, a bar at 12:45 is 11,700 seconds in. The remainder by 7,200 is
  // 4,500, so it goes 75 minutes back, to 11:30.
  return seconds - ((seconds - start) % barSeconds);
}

/**
 * Bars that already have the requested length are returned as they are, without the check against
 * the daily window. Otherwise the Map keeps the order of insertion, so the joined bars come out in
 * order of time.
 */
function joinBars(bars: MarketBar[], interval: YahooInterval, window: Window): MarketBar[] {
  if (interval.barSeconds === interval.seconds) return bars;
  const joined = new Map<number, MarketBar>();
  // The order matters: the first bar of a group supplies the open, and the last one the close.
  for (const bar of bars.toSorted((a, b) => a.date.localeCompare(b.date))) {
    const start = findBucket(Date.parse(bar.date) / 1000, interval, window);
    if (start === null) continue;
    const longer = joined.get(start);
    if (longer) {
      // Changes the copy made in the other branch, so the fetched bars stay as they were.
      longer.high = Math.max(longer.high, bar.high);
      longer.low = Math.min(longer.low, bar.low);
      longer.close = bar.close;
      longer.volume += bar.volume;
    } else {
      // For bars longer than a day, `start` is a day number and not a time, so the date of the
      // first bar in the group is used.
      const date = interval.barSeconds > DAY ? bar.date : new Date(start * 1000).toISOString();
      joined.set(start, { ...bar, date });
    }
  }
  return [...joined.values()];
}

/**
 * Counts both ends, so 15 to 16 December is 2 days. The result is at least 1, also for dates that
 * can't be read.
 */
function countDays(startDate: string, endDate: string): number {
  const [first, last] = [parseCalendarDate(startDate), parseCalendarDate(endDate)];
  return first === null || last === null ? 1 : Math.max(1, (last - first) / DAY_MS + 1);
}

async function fetchRows(request: ChartRequest, span: { from: number; to: number }, days: number) {
  const answer = await fetchYahooChart({ ...request, span });
  const { seconds } = request.interval;
  // Daily and longer bars get 0. As `days` is at least 1, they are never retried.
  const maxDays = seconds === 60 ? MAX_MINUTE_DAYS : seconds < DAY ? MAX_INTRADAY_DAYS : 0;
  // Rows that arrived without usable prices also count as a reply, so they don't cause a retry.
  if (answer.rows > 0 || days > maxDays) return answer;
  try {
    const recent = await fetchYahooChart({ ...request, span: { days } });
    // A number of days doesn't say which days are meant, so bars outside the requested range are
    // dropped.
    const bars = recent.bars.filter(({ date }) => {
      const start = Date.parse(date) / 1000;
      return start >= span.from && start <= span.to;
    });
    return { bars, rows: bars.length };
  } catch {
    // Keep the first reply, which has no bars.
    request.signal?.throwIfAborted();
    // A failed second attempt thus looks like an empty range. An abort is rethrown above, so that
    // it isn't mistaken for one.
    return answer;
  }
}

/**
 * Checks the bar size and the times before it sends anything. Invalid requests and a failed first
 * fetch reject, whereas a range without bars succeeds with a warning.
 */
export async function fetchYahooBars(
  request: HistoricalBarsRequest,
  signal?: AbortSignal,
): Promise<ProviderBarsPayload> {
  const { startDate = '', endDate = '', whatToShow } = request;
  const symbol = normalizeSymbol(request.symbol);
  const requestedBarSize = request.barSize || '1 min';
  const interval = findYahooInterval(requestedBarSize, Boolean(request.allowBarSizeFallback));
  if (!interval) {
    throw new Error(
      `YF does not support bar size "${requestedBarSize}". Minimum supported intraday bar size is 1 min.`,
    );
  }
  const window = chooseWindow(request, symbol, interval);
  // Runs from the opening on the first day to the close on the last one, nights included.
  // joinBars() applies the window to each single day when it builds longer intraday bars.
  const span = { from: toSeconds(startDate, window.start), to: toSeconds(endDate, window.end) };
  if (span.to <= span.from)
    throw new Error('YF historical request end time must be after start time.');

  const { base, delaySeconds } = readYahooChartConfig();
  const extendedHours = Boolean(request.extendedHours);
  const days = countDays(startDate, endDate);
  const { bars, rows } = await fetchRows(
    { base, symbol, interval, extendedHours, span, signal },
    span,
    days,
  );
  const data = joinBars(bars, interval, window);

  const warnings: string[] = [];
  // Other kinds of data are answered with trade bars as well, so the caller is told about the
  // difference.
  if (whatToShow && whatToShow.toUpperCase() !== 'TRADES') {
    warnings.push(`YF returns OHLCV trade bars; requested whatToShow=${whatToShow}.`);
  }
  if (interval.isFallback) {
    warnings.push(
      `YF historical bars do not support "${requestedBarSize}"; returned 1 min bars instead.`,
    );
  }
  // `rows` tells an empty reply from one whose rows were all lost on the way to finished bars.
  if (rows === 0) warnings.push('YF returned no bars for the requested range.');
  else if (data.length === 0) warnings.push('YF returned timestamps but no usable OHLC bars.');
  return {
    success: true,
    dataMode: 'delayed',
    dataDelay: delaySeconds,
    request: {
      symbol,
      startDate,
      endDate,
      barSize: interval.barSize,
      extendedHours,
      startTime: request.startTime ?? null,
      endTime: request.endTime ?? null,
      whatToShow: whatToShow ?? 'TRADES',
      source: 'yf',
      yahooInterval: interval.name,
    },
    data,
    count: data.length,
    cache: {
      hits: 0,
      misses: data.length > 0 ? 0 : 1,
      fetched: data.length,
      cacheStore: 'none',
    },
    coverage: {
      firstBar: data[0]?.date ?? null,
      lastBar: data.at(-1)?.date ?? null,
      daysRequested: days,
      daysReturned: data.length > 0 ? days : 0,
    },
    warnings,
    timestamp: new Date().toISOString(),
  };
}
