import { dollarRateOf } from '../../../shared/dollar-rate';
import type { MarketBar } from '../../../shared/market-bars';
import {
  etDateOf,
  etMinutesOfDay,
  etSecondsOfDay,
  etTimeOf,
  formatEtTimestamp,
  MARKET_TIME_ZONE,
} from '../../../shared/market-time';
import type { StrategyContext, StrategySymbolContext } from '../../../shared/strategy-context';
import { isCryptoPair, normalizeSymbol } from '../../../shared/symbols';
import { isRegularSession, sessionMinutes, sessionPhase } from '../../../shared/trading-calendar';
import { safeIsoDate } from '../../../shared/value-readers';
import { createLazyFields } from '../lazy-fields';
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
import type { StrategyContextInput } from './context-input';
import { barsToFeatureCsv } from './feature-table';
import { normalizePositionPrices } from './position-prices';
import { findSessionLevels, minutesUntilClose, sessionTimeBucket } from './session';
import { buildSymbolContext } from './symbol-context';

/** Computed on first read: the table is large, and few strategies use it. */
const defineTable = createLazyFields<MarketBar[], Pick<StrategyContext, 'recentBarsCsv'>>({
  recentBarsCsv: barsToFeatureCsv,
});

/**
 * Builds everything that a strategy sees of a symbol at this moment. Returns null without a symbol.
 */
export function buildStrategyContext(input: StrategyContextInput): StrategyContext | null {
  if (!input.symbol) return null;
  const { watchItem, params = {}, portfolioSnapshot: account } = input;
  const lastRealtimeUpdate = input.lastRealtimeUpdate ?? null;
  const generatedAt = safeIsoDate(input.now) ?? new Date().toISOString();
  const nowEt = formatEtTimestamp(generatedAt) ?? generatedAt;
  const isStreaming = watchItem?.status === 'streaming';

  const main = buildSymbolContext(input);
  const { recentBars, latestBar, barSeries, price, previousClose } = main;
  const lastUpdate = watchItem?.lastUpdate ?? lastRealtimeUpdate;
  const timestamp = latestBar?.date ?? lastRealtimeUpdate ?? watchItem?.lastUpdate ?? generatedAt;
  const symbols = buildSymbols(input, main);
  const seriesBySymbol = Object.fromEntries(
    Object.entries(symbols).map(([symbol, context]) => [symbol, context.barSeries]),
  );

  const { regularBars, levels } = findSessionLevels(recentBars, etDateOf(timestamp));

  const indicatorBars = recentBars.slice(-60);
  const last20 = indicatorBars.slice(-20);
  const sessionVwap = vwap(regularBars.length > 0 ? regularBars : recentBars);
  const [ema9, ema20, ema50] = [9, 20, 50].map((period) => ema(indicatorBars, period));
  const atr14 = atrWilder(indicatorBars);
  const averageVolume20 = roundHalfAway(mean(last20.map(({ volume }) => volume)), 2);

  const clockTime = lastRealtimeUpdate ?? watchItem?.lastUpdate ?? generatedAt;
  const minutesSinceOpen = (etMinutesOfDay(clockTime) ?? -Infinity) - sessionMinutes.regularOpen;
  const distanceTo = (level: number | null | undefined) => percentDistance(price, level);

  const context: StrategyContext = {
    ...main,
    symbol: input.symbol,
    symbols,
    barsBySymbol: seriesBySymbol,
    symbolBars: seriesBySymbol,
    recentBarsCsv: '',
    priorClose: previousClose,
    previousRegularSessionClose: previousClose,
    priorRegularSessionClose: previousClose,
    vwap: sessionVwap,
    sessionVwap,
    nowEt,
    timestamp,
    time: timestamp,
    barTime: timestamp,
    symbolSnapshot: {
      ...main.symbolSnapshot,
      volume: watchItem?.volume ?? null,
      lastUpdate,
      lastUpdateEt: formatEtTimestamp(lastUpdate),
      status: watchItem?.status ?? null,
    },
    session: {
      phase: sessionPhase(clockTime),
      timeBucket: sessionTimeBucket(clockTime),
      chartBarSize: input.chartBarSize,
      signalBarsCount: recentBars.length,
      lastRealtimeUpdate,
      lastRealtimeUpdateEt: formatEtTimestamp(lastRealtimeUpdate),
      currentEtTime: nowEt,
      isOpen: isCryptoPair(input.symbol) || isRegularSession(generatedAt),
      minutesSinceOpen: minutesSinceOpen >= 0 ? minutesSinceOpen : null,
      minutesUntilClose: minutesUntilClose(clockTime),
      ...levels,
    },
    indicators: {
      vwap: sessionVwap,
      distanceToVwapPct: distanceTo(sessionVwap),
      ema9: ema9 ?? null,
      ema20: ema20 ?? null,
      ema50: ema50 ?? null,
      distanceToEma9Pct: distanceTo(ema9),
      distanceToEma20Pct: distanceTo(ema20),
      distanceToEma50Pct: distanceTo(ema50),
      ema9Vs20Pct: percentDistance(ema9, ema20),
      ema20Vs50Pct: percentDistance(ema20, ema50),
      rsi14: rsi(indicatorBars),
      atr14,
      atrPct: ratio(atr14, price, 3, 100),
      averageVolume20,
      volumeRatio20: ratio(latestBar?.volume, averageVolume20, 3),
      averageRange20Pct: averageRangePct(last20),
      realizedVolatility10Pct: realizedVolatilityPct(indicatorBars.slice(-10)),
    },
    priceLevels: {
      gapPercent: distanceTo(previousClose),
      distanceToPreviousClosePct: distanceTo(previousClose),
      distanceToPremarketHighPct: distanceTo(levels.premarketHigh),
      distanceToPremarketLowPct: distanceTo(levels.premarketLow),
      distanceToSessionHighPct: distanceTo(levels.sessionHigh),
      distanceToSessionLowPct: distanceTo(levels.sessionLow),
      distanceToOpeningRange5HighPct: distanceTo(levels.openingRange5High),
      distanceToOpeningRange5LowPct: distanceTo(levels.openingRange5Low),
      distanceToOpeningRange15HighPct: distanceTo(levels.openingRange15High),
      distanceToOpeningRange15LowPct: distanceTo(levels.openingRange15Low),
    },
    realtime: {
      price,
      updatedAt: lastUpdate ?? latestBar?.date ?? null,
      updatedAtEt: formatEtTimestamp(lastUpdate ?? latestBar?.date),
      volume: watchItem?.volume ?? latestBar?.volume ?? null,
      change: watchItem?.change ?? null,
      changePercent: watchItem?.changePercent ?? null,
      source: watchItem?.realtimeSource ?? 'unknown',
      provider: watchItem?.marketDataProvider ?? null,
      dataMode: watchItem?.marketDataMode ?? null,
      dataDelay: watchItem?.marketDataDelay ?? null,
      isStreaming,
    },
    accountStatus: input.accountStatus ?? 'loaded',
    position: normalizePositionPrices(input.position),
    openOrders: input.openOrders?.map((order) => ({ ...order })) ?? null,
    account: {
      netLiquidation: account?.netLiquidation ?? null,
      buyingPower: account?.buyingPower ?? null,
      cashBalance: account?.cashBalance ?? null,
      availableFunds: account?.availableFunds ?? null,
      excessLiquidity: account?.excessLiquidity ?? null,
      dailyPnL: account?.dailyPnL ?? null,
      baseCurrency: account?.baseCurrency ?? null,
      dollarRate: account ? dollarRateOf(account) : null,
    },
    params,
    parameters: params,
    // Replaced by the strategy's own schedule if it has triggers.
    schedule: {
      mode: 'continuous',
      timezone: MARKET_TIME_ZONE,
      dateEt: nowEt.slice(0, 10),
      currentTimeEt: etTimeOf(generatedAt) ?? '',
      currentSecondsEt: etSecondsOfDay(generatedAt),
      currentTrigger: null,
      currentTriggerKey: null,
      isTriggerWindow: false,
      activePhase: null,
      activePhaseKey: 'phase',
      shouldEvaluate: true,
      reason: 'continuous',
    },
    runtime: {
      generatedAt,
      generatedAtEt: nowEt,
      marketTimeZone: `${MARKET_TIME_ZONE} (ET)`,
      isRealtime: isStreaming,
      maxRecentBars: input.maxRecentBars ?? recentBars.length,
      loadedBarSizes: Object.keys(barSeries),
    },
  };
  if (!input.skipCsv) defineTable(context, recentBars);
  return context;
}

/** The symbol itself, and the other symbols that strategies read. */
function buildSymbols(
  input: StrategyContextInput,
  main: StrategySymbolContext,
): Record<string, StrategySymbolContext> {
  const symbols: Record<string, StrategySymbolContext> = {};
  if (main.symbol) symbols[main.symbol] = main;
  for (const [name, entry] of Object.entries(input.contextSymbols ?? {})) {
    const symbol = normalizeSymbol(entry.symbol ?? name);
    if (!symbol || symbol === main.symbol) continue;
    const series = entry.barSeries ?? {};
    const chartBarSize = entry.chartBarSize ?? input.chartBarSize;
    symbols[symbol] = buildSymbolContext({
      symbol,
      chartBarSize,
      signalBars:
        entry.signalBars ??
        series[chartBarSize] ??
        series[input.chartBarSize] ??
        Object.values(series).find((bars) => bars.length > 0) ??
        [],
      barSeries: series,
      missingBars: entry.missingBars,
      maxRecentBars: input.maxRecentBars,
      watchItem: entry.watchItem,
      lastRealtimeUpdate: entry.lastRealtimeUpdate ?? input.lastRealtimeUpdate,
    });
  }
  return symbols;
}
