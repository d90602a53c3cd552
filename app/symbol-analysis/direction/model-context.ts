/** What the model gets to see of the market, in each mode. */
import { readRecord, readText } from '../../shared/value-readers';
import { buildEdgeSignals } from './edge-signals';
import { formatPlainBars, type RecentBar } from './recent-bars';
import type { DirectionQuestion } from './types';

/** What passes on as it came, by the part of the context in which it stands. */
const passedFields = {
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

/** The named fields alone; those that are missing are null. */
function pick(source: unknown, names: readonly string[]): Record<string, unknown> {
  const fields = readRecord(source);
  return Object.fromEntries(names.map((name) => [name, fields[name] ?? null]));
}

const readTimeZone = (context: Record<string, unknown>) =>
  readText(context['marketTimeZone']) || 'America/New_York (ET)';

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

export function buildEdgeSignalContext(
  context: Record<string, unknown>,
  question: DirectionQuestion,
  options: { withRegimePlan: boolean },
) {
  return {
    ...question,
    marketTimeZone: readTimeZone(context),
    symbolSnapshot: pick(context['symbolSnapshot'], passedFields.symbolSnapshot),
    sessionContext: pick(context['sessionContext'], passedFields.sessionContext),
    indicators: pick(context['indicators'], passedFields.indicators),
    priceLevels: pick(context['priceLevels'], passedFields.priceLevels),
    edgeSignalPack: buildEdgeSignals(context, question, options),
    recentBarsCsv: readText(context['recentBarsCsv']),
  };
}
