/*
 * Assembles the context object that strategies read, from the page's bars, quote, account and
 * orders. The symbol's own part is built first, the other symbols are added next, and account,
 * schedule and runtime details are laid over a copy of that first part. The figures derived from
 * bars come last, as lazy fields that read the finished object. Missing inputs mostly become null,
 * so that a strategy can tell unknown from 0.
 */
import { dollarRateOf } from '../../../shared/dollar-rate';
import {
  etSecondsOfDay,
  etTimeOf,
  formatEtTimestamp,
  MARKET_TIME_ZONE,
} from '../../../shared/market-time';
import type { StrategyContext, StrategySymbolContext } from '../../../shared/strategy-context';
import { normalizeSymbol } from '../../../shared/symbols';
import { safeIsoDate } from '../../../shared/value-readers';
import { defineBarFigures, type BarFigures } from './bar-figures';
import type { StrategyContextInput } from './context-input';
import { readStrategyAccount } from '../strategy-account';
import { normalizePositionPrices } from './position-prices';
import { addDailySummary, buildSymbolContext } from './symbol-context';

/**
 * Builds everything that a strategy sees of a symbol at this moment. Returns null without a symbol.
 */
export function buildStrategyContext(input: StrategyContextInput): StrategyContext | null {
  // Only an empty symbol stops here. One such as '!' passes, but normalizes to nothing and is then
  // absent from `symbols`.
  if (!input.symbol) return null;
  const { watchItem, params = {}, portfolioSnapshot: account } = input;
  const lastRealtimeUpdate = input.lastRealtimeUpdate ?? null;
  // A missing or unreadable `now` falls back to the computer's clock. Tests pass a fixed one.
  const generatedAt = safeIsoDate(input.now) ?? new Date().toISOString();
  // Looks like `2026-01-05 10:44:00 ET`. The schedule below cuts its date from the first ten
  // characters, so the format must keep the date in front.
  const nowEt = formatEtTimestamp(generatedAt) ?? generatedAt;
  const isStreaming = watchItem?.status === 'streaming';

  const main = buildSymbolContext(input);
  const { recentBars, latestBar, barSeries, price, previousClose } = main;
  const lastUpdate = watchItem?.lastUpdate ?? lastRealtimeUpdate;
  // The time of the data, not of the quote: the latest bar wins even if a newer price has arrived.
  // Without bars the live updates are tried, and then now. The session levels take their day from
  // this value.
  const timestamp = latestBar?.date ?? lastRealtimeUpdate ?? watchItem?.lastUpdate ?? generatedAt;
  const symbols = buildSymbols(input, main);
  // The series are shared with the entries of `symbols`, not copied, and the two field names below
  // refer to this one object.
  const seriesBySymbol = Object.fromEntries(
    Object.entries(symbols).map(([symbol, context]) => [symbol, context.barSeries]),
  );

  // The order of the entries matters: `main` is spread first, so the fields after it replace those
  // of the same name. Orders and fills are copied one by one, because the page may change its own
  // objects later. A missing list becomes null, whereas an empty one stays empty, which keeps "not
  // known" apart from "none".
  const context: Omit<StrategyContext, keyof BarFigures> = {
    ...main,
    symbol: input.symbol,
    symbols,
    barsBySymbol: seriesBySymbol,
    symbolBars: seriesBySymbol,
    priorClose: previousClose,
    previousRegularSessionClose: previousClose,
    priorRegularSessionClose: previousClose,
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
    accountName: readStrategyAccount(account),
    position: normalizePositionPrices(input.position),
    // Each strategy gets its own.
    ownPosition: null,
    openOrders: input.openOrders?.map((order) => ({ ...order })) ?? null,
    fills: input.fills?.map((fill) => ({ ...fill })) ?? null,
    strategyShares: input.strategyShares,
    account: {
      netLiquidation: account?.netLiquidation ?? null,
      buyingPower: account?.buyingPower ?? null,
      cashBalance: account?.cashBalance ?? null,
      availableFunds: account?.availableFunds ?? null,
      excessLiquidity: account?.excessLiquidity ?? null,
      dailyPnL: account?.dailyPnL ?? null,
      baseCurrency: account?.baseCurrency ?? null,
      dollarRate: account ? dollarRateOf(account) : null,
      clockAheadSeconds: account?.clockAheadSeconds ?? null,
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
  // After `main` was copied, which would compute it.
  [context, ...Object.values(symbols)].forEach(addDailySummary);
  // Must come after everything else is set, as the lazy fields read the price, the bars, the
  // timestamp and the runtime from this same object.
  return defineBarFigures(context, {
    context: context as StrategyContext,
    chartBarSize: input.chartBarSize,
    lastRealtimeUpdate,
    clockTime: findClockTime(generatedAt, lastUpdate),
    hasTable: !input.skipCsv,
  });
}

/**
 * Returns now. A price that is newer shows that the computer's clock is slow; an older one, of a
 * quiet symbol or a delayed feed, says nothing about the time left until the close.
 */
function findClockTime(now: string, lastUpdate: string | null): string {
  // With now at 10:44:00 and a price from 10:45:10, the price's time is returned. An unreadable
  // date parses to NaN, which makes the comparison false and leaves now.
  return lastUpdate !== null && Date.parse(lastUpdate) > Date.parse(now) ? lastUpdate : now;
}

/** The symbol itself, and the other symbols that strategies read. */
function buildSymbols(
  input: StrategyContextInput,
  main: StrategySymbolContext,
): Record<string, StrategySymbolContext> {
  const symbols: Record<string, StrategySymbolContext> = {};
  // The main symbol goes in first and as the same object, so its entry holds exactly the bars that
  // the context was built from.
  if (main.symbol) symbols[main.symbol] = main;
  for (const [name, entry] of Object.entries(input.contextSymbols ?? {})) {
    // The entry's own symbol takes precedence over its key. Names are compared only after
    // normalizing, so 'aapl' is recognized as the main symbol AAPL and can't replace it. If two
    // entries normalize to the same name, the later one stays.
    const symbol = normalizeSymbol(entry.symbol ?? name);
    if (!symbol || symbol === main.symbol) continue;
    const series = entry.barSeries ?? {};
    const chartBarSize = entry.chartBarSize ?? input.chartBarSize;
    // The bars are looked for in order: the entry's own list, its series of the chart's bar size,
    // that of the page's bar size, then the first series with any bars. An empty list found in one
    // of the first three steps is accepted and ends the search, so the price may be unknown
    // although another series has bars.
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
      lastRealtimeUpdate: entry.lastRealtimeUpdate,
    });
  }
  return symbols;
}
