/** Price, range and volume figures, from daily bars and from a scanner row. */
import type { ResearchDailyBar, ResearchMarketSnapshot } from '../shared/research-snapshots';
import { isRecord, readText, toFiniteNumberOrNull } from '../shared/value-readers';
import { pctChange, toDecimals } from './figures';
import { isRecent } from '../shared/recency';

const MAX_BARS = 260;
const MIN_SCALE = 0.67;
const MAX_SCALE = 1.5;

/** Each figure of the snapshot with its name in a scanner row. */
const SCANNER_FIGURES = {
  lastPrice: 'price',
  previousClose: 'previousClose',
  change: 'change',
  changePercent: 'changePercent',
  volume: 'volume',
  avgVolume: 'avgVolume',
  high52Week: 'fiftyTwoWeekHigh',
  low52Week: 'fiftyTwoWeekLow',
  dayHigh: 'dayHigh',
  dayLow: 'dayLow',
};

function normalizeResearchBar(bar: Record<string, unknown>): ResearchDailyBar | null {
  const date = readText(bar['date']) || readText(bar['time']);
  const [open = null, high = null, low = null, close = null, volume] = [
    'open',
    'high',
    'low',
    'close',
    'volume',
  ].map((name) => toFiniteNumberOrNull(bar[name]));
  if (!date || open === null || high === null || low === null || close === null) return null;
  return { date, open, high, low, close, volume: volume ?? 0 };
}

/**
 * The summary covers all the bars, of which the last 260 are returned. A missing day before the last
 * one leaves no change, since that of two days would pass for one. One after it leaves only the year's
 * figures, since an old price would pass for today's.
 */
export function summarizeResearchBars(given: unknown[], missingDates: string[] = []) {
  const bars = given.filter(isRecord).flatMap((bar) => normalizeResearchBar(bar) ?? []);
  const [first, dayBefore, last] = [bars[0], bars.at(-2), bars.at(-1)];
  if (!first || !last) return { bars, summary: null };
  const isGap = missingDates.some((date) => date < last.date && date > (dayBefore?.date ?? ''));
  const previous = isGap ? undefined : dayBefore;
  const high52Week = Math.max(...bars.map(({ high }) => high));
  const low52Week = Math.min(...bars.map(({ low }) => low));
  const summary: ResearchMarketSnapshot = {
    ...(!missingDates.some((date) => date > last.date) && {
      lastPrice: last.close,
      previousClose: previous?.close ?? null,
      change: previous ? toDecimals(last.close - previous.close, 4) : null,
      changePercent: pctChange(last.close, previous?.close),
      volume: last.volume || null,
      distanceFromHighPct: pctChange(last.close, high52Week),
      distanceFromLowPct: pctChange(last.close, low52Week),
    }),
    avgVolume: Math.round(bars.reduce((sum, { volume }) => sum + volume, 0) / bars.length),
    high52Week,
    low52Week,
    firstBarDate: first.date,
    lastBarDate: last.date,
  };
  return { bars: bars.slice(-MAX_BARS), summary };
}

/** The bars' figures win, unless a fresh row shows that they are on another scale (a split). */
export function mergeScannerRow(
  summary: ResearchMarketSnapshot | null,
  row: Record<string, unknown>,
  rowTtlMs: number,
): { snapshot: ResearchMarketSnapshot; warnings: string[] } {
  const figures = Object.entries(SCANNER_FIGURES).map(
    ([name, field]) => [name, toFiniteNumberOrNull(row[field])] as const,
  );
  const timestamp = readText(row['timestamp']);
  const snapshot: ResearchMarketSnapshot = {
    ...Object.fromEntries(figures),
    marketCap: toFiniteNumberOrNull(row['marketCap']),
    marketCapFormatted: readText(row['marketCapFormatted']),
    sector: readText(row['sector']),
    industry: readText(row['industry']),
    timestamp: timestamp || null,
    source: 'scanner',
    ...summary,
  };
  const barPrice = summary?.lastPrice ?? 0;
  const rowPrice = toFiniteNumberOrNull(row['price']) ?? 0;
  const scale = barPrice > 0 && rowPrice > 0 ? barPrice / rowPrice : 1;
  if (scale >= MIN_SCALE && scale <= MAX_SCALE) return { snapshot, warnings: [] };
  if (isRecent(Date.parse(timestamp), rowTtlMs, Date.now())) {
    return {
      snapshot: {
        ...snapshot,
        ...Object.fromEntries(figures.filter(([, value]) => value !== null)),
      },
      warnings: [
        `Historical daily bars price scale (${barPrice}) diverges from fresh scanner price (${rowPrice}); using scanner price/range fields.`,
      ],
    };
  }
  return {
    snapshot,
    warnings: [
      `Scanner snapshot price (${rowPrice}) is stale or on a different scale than daily bars (${barPrice}); keeping historical price/range fields.`,
    ],
  };
}
