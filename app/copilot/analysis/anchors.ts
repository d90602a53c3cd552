/** Fetches recent daily and intraday bars before an analysis, so that one agent turn is enough. */
import { readTextList } from '../../shared/agent-texts';
import { addDays } from '../../shared/calendar-dates';
import { errorMessage } from '../../shared/errors';
import { etDateOf } from '../../shared/market-time';
import { normalizeSymbol } from '../../shared/symbols';
import { isRecord, toAmountOrNull } from '../../shared/value-readers';
import { readCopilotConfig } from '../config';

/**
 * Applies to the daily and intraday warnings together, after duplicates are removed.
 */
const MAX_WARNINGS = 6;

/**
 * `lookbackDays` counts calendar days, while `maxBars` limits the bars that come back.
 */
const daily = { barSize: '1 day', lookbackDays: 30, maxBars: 22, session: {} };
/**
 * A session from 04:00 to 20:00 has 192 five-minute bars, so 450 covers a little over two full
 * sessions.
 */
const intraday = {
  barSize: '5 mins',
  lookbackDays: 5,
  maxBars: 450,
  session: { extendedHours: 'true', startTime: '04:00:00', endTime: '20:00:00' },
};

/** Single-letter keys keep hundreds of bars small in the prompt. */
interface AnchorBar {
  t: string;
  o: number | null;
  h: number | null;
  l: number | null;
  c: number;
  v: number | null;
}

/**
 * Derived from the fetch function, so a field added to its result also reaches the prompt's JSON.
 */
export type StockAnalysisAnchors = NonNullable<
  Awaited<ReturnType<typeof fetchStockAnalyzeMarketAnchors>>
>;

function toAnchorBars(bars: unknown): AnchorBar[] {
  if (!Array.isArray(bars)) return [];
  return bars.filter(isRecord).flatMap(({ date, open, high, low, close, volume }) => {
    const c = toAmountOrNull(close);
    // A bar needs a date and a close. The other values may be null.
    if (typeof date !== 'string' || c === null) return [];
    const [o = null, h = null, l = null, v = null] = [open, high, low, volume].map(toAmountOrNull);
    return { t: date, o, h, l, c, v };
  });
}

/** Never rejects. Errors become warnings in the prompt. */
async function fetchStockAnalyzeAnchorBars(
  { barSize, lookbackDays, maxBars, session }: typeof daily,
  { symbol, today, signal }: { symbol: string; today: string; signal: AbortSignal },
): Promise<{ bars: AnchorBar[]; warnings: string[] }> {
  const { apiBaseUrl, anchorFetchTimeoutMs } = readCopilotConfig();
  const startDate = addDays(today, -lookbackDays);
  const query = new URLSearchParams({ startDate, endDate: today, barSize, ...session });
  const url = `${apiBaseUrl}/strategy-backtest/historical-bars/${encodeURIComponent(symbol)}`;
  // `AbortSignal.timeout` needs a whole number of milliseconds in Node.
  const timeout = AbortSignal.timeout(Math.ceil(anchorFetchTimeoutMs));
  const failure = (what: string) => ({
    bars: [],
    warnings: [`historical-bars ${barSize} ${what}`],
  });
  try {
    // Ends at whichever comes first, the client's disconnect or the timeout. The signal also
    // covers reading the body.
    const reply = await fetch(`${url}?${query.toString()}`, {
      signal: AbortSignal.any([signal, timeout]),
    });
    const text = await reply.text();
    // Checked before parsing, since the body of an error reply need not be JSON.
    if (!reply.ok) return failure(`returned HTTP ${reply.status}`);
    const { data, warnings } = JSON.parse(text) as Record<string, unknown>;
    // Keeps the last bars of the list. Nothing here sorts them, so this and the search for the
    // prior day rely on the oldest bar coming first.
    return {
      bars: toAnchorBars(data).slice(-maxBars),
      warnings: readTextList(warnings, Infinity),
    };
  } catch (error) {
    // Tells a timeout apart from a disconnect, a network error or invalid JSON.
    return failure(`fetch ${timeout.aborted ? 'timed out' : errorMessage(error, 'failed')}`);
  }
}

/** Returns null if there are no bars. */
export async function fetchStockAnalyzeMarketAnchors(request: {
  symbol: string;
  generatedAt: string;
  signal: AbortSignal;
}) {
  const symbol = normalizeSymbol(request.symbol);
  // The trading day follows New York time: 02:00 UTC on March 3 is still March 2.
  const today = etDateOf(request.generatedAt);
  if (!symbol || !today) return null;
  const target = { symbol, today, signal: request.signal };
  // A failed request gives an empty list and a warning, so the other one's bars remain usable.
  const [days, minutes] = await Promise.all([
    fetchStockAnalyzeAnchorBars(daily, target),
    fetchStockAnalyzeAnchorBars(intraday, target),
  ]);
  // The warnings are lost here too, so the caller only learns that there are no bars.
  if (days.bars.length === 0 && minutes.bars.length === 0) return null;
  // ISO dates sort as text, so a string comparison is enough. A bar of the current day is skipped,
  // because its close isn't the previous one.
  const prior = days.bars.findLast(({ t }) => t.slice(0, 10) < today);
  return {
    symbol,
    previousClose: prior?.c ?? null,
    priorDay: prior
      ? { date: prior.t.slice(0, 10), open: prior.o, high: prior.h, low: prior.l, close: prior.c }
      : null,
    dailyBars: days.bars,
    intradayBars: minutes.bars,
    intradayBarSize: intraday.barSize,
    warnings: [...new Set([...days.warnings, ...minutes.warnings])].slice(0, MAX_WARNINGS),
  };
}
