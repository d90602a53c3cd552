/** Builds the market context for the model in each context mode. */
import { readRecord, readText } from '../../shared/value-readers';
import { buildEdgeSignals } from './edge-signals';
import { formatPlainBars, type RecentBar } from './recent-bars';
import type { DirectionQuestion } from './types';

/** Fields that are passed on unchanged, by section of the context. */
const contextFields = {
  symbolSnapshot: [
    'lastPrice',
    'previousClose',
    'changePercent',
    'volume',
    'lastUpdate',
    'lastUpdateEt',
    'status',
  ],
  sessionContext: [
    'phase',
    'timeBucket',
    'chartBarSize',
    'signalBarsCount',
    'lastRealtimeUpdate',
    'lastRealtimeUpdateEt',
    'currentEtTime',
    'minutesSinceOpen',
    'minutesUntilClose',
    'premarketHigh',
    'premarketLow',
    'sessionHigh',
    'sessionLow',
    'openingRange5High',
    'openingRange5Low',
    'openingRange15High',
    'openingRange15Low',
  ],
  indicators: [
    'vwap',
    'distanceToVwapPct',
    'ema9',
    'ema20',
    'ema50',
    'distanceToEma9Pct',
    'distanceToEma20Pct',
    'distanceToEma50Pct',
    'ema9Vs20Pct',
    'ema20Vs50Pct',
    'rsi14',
    'atr14',
    'atrPct',
    'averageVolume20',
    'volumeRatio20',
    'averageRange20Pct',
    'realizedVolatility10Pct',
  ],
  priceLevels: [
    'gapPercent',
    'distanceToPreviousClosePct',
    'distanceToPremarketHighPct',
    'distanceToPremarketLowPct',
    'distanceToSessionHighPct',
    'distanceToSessionLowPct',
    'distanceToOpeningRange5HighPct',
    'distanceToOpeningRange5LowPct',
    'distanceToOpeningRange15HighPct',
    'distanceToOpeningRange15LowPct',
  ],
} as const;

/** Returns only the given fields. Missing ones are null. */
function pick(source: unknown, names: readonly string[]): Record<string, unknown> {
  // Sections come from the request untyped, so they are read as a record before any field is
  // looked up.
  const fields = readRecord(source);
  // Null keeps a missing field visible in the prompt, whereas JSON.stringify would drop an
  // undefined one. Values such as 0 and false are kept. Fields outside the list never reach the
  // model through these sections.
  return Object.fromEntries(names.map((name) => [name, fields[name] ?? null]));
}

/**
 * An empty text also gets the default, hence `||` and not `??`.
 */
const readTimeZone = (context: Record<string, unknown>) =>
  readText(context['marketTimeZone']) || 'America/New_York (ET)';

/**
 * Gives the model nothing but the question and raw bars. The CSV is written anew from the parsed
 * bars, which removes the indicator columns and the lines without a close.
 */
export function buildBarsOnlyContext(
  context: Record<string, unknown>,
  question: DirectionQuestion,
  bars: readonly RecentBar[],
) {
  return {
    ...question,
    marketTimeZone: readTimeZone(context),
    contextMode: 'bars_only_ohlcv',
    recentBarsCsv: formatPlainBars(bars),
  };
}

/**
 * Combines the picked sections with the computed signals. The signals are calculated from the full
 * context, not from the picked fields, so a figure can be used there without being listed above.
 */
export function buildEdgeSignalContext(
  context: Record<string, unknown>,
  question: DirectionQuestion,
  options: { withRegimePlan: boolean },
) {
  // Here the CSV is the original text with all its columns, so the model can check the signals
  // against the values they were derived from.
  return {
    ...question,
    marketTimeZone: readTimeZone(context),
    symbolSnapshot: pick(context['symbolSnapshot'], contextFields.symbolSnapshot),
    sessionContext: pick(context['sessionContext'], contextFields.sessionContext),
    indicators: pick(context['indicators'], contextFields.indicators),
    priceLevels: pick(context['priceLevels'], contextFields.priceLevels),
    edgeSignalPack: buildEdgeSignals(context, question, options),
    recentBarsCsv: readText(context['recentBarsCsv']),
  };
}
