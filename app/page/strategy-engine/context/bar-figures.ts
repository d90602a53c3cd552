/**
 * What a context tells of its bars. Computed on first read: contexts are built at every price, and
 * few of them run a strategy.
 */
import { etDateOf, etMinutesOfDay, formatEtTimestamp } from '../../../shared/market-time';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isCryptoPair } from '../../../shared/symbols';
import { isRegularSession, sessionMinutes, sessionPhase } from '../../../shared/trading-calendar';
import {
  atrWilder,
  averageRangePct,
  ema,
  mean,
  realizedVolatilityPct,
  rsi,
  vwap,
} from '../indicators/indicators';
import { percentDistance, ratio, roundHalfAway } from '../indicators/rounding';
import { createLazyFields } from '../lazy-fields';
import { barsToFeatureCsv } from './feature-table';
import { findSessionLevels, minutesUntilClose, sessionTimeBucket } from './session';

/**
 * These fields are left out of the object that `buildStrategyContext` assembles and are added to
 * it at the end.
 */
export type BarFigures = Pick<
  StrategyContext,
  'vwap' | 'sessionVwap' | 'session' | 'indicators' | 'priceLevels' | 'recentBarsCsv'
>;

/**
 * What the lazy fields compute from. `context` is the same object that receives the fields, so one
 * field can read another through it.
 */
interface Source {
  context: StrategyContext;
  chartBarSize: string;
  lastRealtimeUpdate: string | null;
  /** The market's time. */
  clockTime: string;
  hasTable: boolean;
  sessionBars?: ReturnType<typeof findSessionLevels>;
}

/**
 * The result is kept in `sessionBars`, so the VWAP and the session levels share one pass over the
 * bars. The day is that of the context's timestamp, normally its latest bar, and not that of the
 * clock.
 */
const findSessionBars = (source: Source) =>
  (source.sessionBars ??= findSessionLevels(
    source.context.recentBars,
    etDateOf(source.context.timestamp),
  ));

function findVwap(source: Source): number | null {
  const { regularBars } = findSessionBars(source);
  // Before the day has regular bars, for example in the premarket, all recent bars count instead.
  return vwap(regularBars.length > 0 ? regularBars : source.context.recentBars);
}

function describeSession(source: Source): StrategyContext['session'] {
  const { context, clockTime, lastRealtimeUpdate } = source;
  // At 10:45 this is 645 - 570 = 75. An unreadable time gives -Infinity, which becomes null below
  // like any time before the open. After the close the count goes on: 420 at 16:30.
  const minutesSinceOpen = (etMinutesOfDay(clockTime) ?? -Infinity) - sessionMinutes.regularOpen;
  return {
    phase: sessionPhase(clockTime),
    timeBucket: sessionTimeBucket(clockTime),
    chartBarSize: source.chartBarSize,
    signalBarsCount: context.recentBars.length,
    lastRealtimeUpdate,
    lastRealtimeUpdateEt: formatEtTimestamp(lastRealtimeUpdate),
    currentEtTime: context.runtime.generatedAtEt,
    isOpen: isCryptoPair(context.symbol) || isRegularSession(clockTime),
    minutesSinceOpen: minutesSinceOpen >= 0 ? minutesSinceOpen : null,
    minutesUntilClose: minutesUntilClose(clockTime),
    ...findSessionBars(source).levels,
  };
}

function computeIndicators(context: StrategyContext): StrategyContext['indicators'] {
  // Reading `vwap` here computes that lazy field. It must therefore never depend on the
  // indicators, or the two would call each other without end.
  const { recentBars, latestBar, price, vwap: sessionVwap } = context;
  // All averages below see at most the newest 60 bars. Code that compares its own figures with
  // these has to use the same window, as an EMA can depend on where its bars begin.
  const bars = recentBars.slice(-60);
  const last20 = bars.slice(-20);
  const [ema9, ema20, ema50] = [9, 20, 50].map((period) => ema(bars, period));
  const atr14 = atrWilder(bars);
  // `volumeRatio20` divides by this rounded average, so the two published figures agree with each
  // other.
  const averageVolume20 = roundHalfAway(mean(last20.map(({ volume }) => volume)), 2);
  return {
    vwap: sessionVwap,
    distanceToVwapPct: percentDistance(price, sessionVwap),
    ema9: ema9 ?? null,
    ema20: ema20 ?? null,
    ema50: ema50 ?? null,
    distanceToEma9Pct: percentDistance(price, ema9),
    distanceToEma20Pct: percentDistance(price, ema20),
    distanceToEma50Pct: percentDistance(price, ema50),
    ema9Vs20Pct: percentDistance(ema9, ema20),
    ema20Vs50Pct: percentDistance(ema20, ema50),
    rsi14: rsi(bars),
    atr14,
    atrPct: ratio(atr14, price, 3, 100),
    averageVolume20,
    volumeRatio20: ratio(latestBar?.volume, averageVolume20, 3),
    averageRange20Pct: averageRangePct(last20),
    realizedVolatility10Pct: realizedVolatilityPct(bars.slice(-10)),
  };
}

function computePriceLevels(context: StrategyContext): StrategyContext['priceLevels'] {
  const { price, previousClose, session } = context;
  // Positive when the price is above the level: 101 against 100 gives 1. An unknown level gives
  // null.
  const distanceTo = (level: number | null) => percentDistance(price, level);
  return {
    gapPercent: distanceTo(previousClose),
    distanceToPreviousClosePct: distanceTo(previousClose),
    distanceToPremarketHighPct: distanceTo(session.premarketHigh),
    distanceToPremarketLowPct: distanceTo(session.premarketLow),
    distanceToSessionHighPct: distanceTo(session.sessionHigh),
    distanceToSessionLowPct: distanceTo(session.sessionLow),
    distanceToOpeningRange5HighPct: distanceTo(session.openingRange5High),
    distanceToOpeningRange5LowPct: distanceTo(session.openingRange5Low),
    distanceToOpeningRange15HighPct: distanceTo(session.openingRange15High),
    distanceToOpeningRange15LowPct: distanceTo(session.openingRange15Low),
  };
}

/**
 * Fields may read each other only in one direction: `priceLevels` reads `session`, while
 * `indicators` and `sessionVwap` read `vwap`. A new field must not close a circle.
 */
export const defineBarFigures = createLazyFields<Source, BarFigures>({
  vwap: findVwap,
  sessionVwap: ({ context }) => context.vwap,
  session: describeSession,
  indicators: ({ context }) => computeIndicators(context),
  priceLevels: ({ context }) => computePriceLevels(context),
  // Without a table the field is an empty string, and the feature rows are never computed.
  recentBarsCsv: ({ context, hasTable }) => (hasTable ? barsToFeatureCsv(context.recentBars) : ''),
});
