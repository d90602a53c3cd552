/*
 * Builds the context object that goes with an AI Read request, out of one scanner row and its
 * intraday bars. The bars are cut to the latest ones and cleaned, the news is shortened, and the
 * row is described twice: as a watchlist quote and as the triggers behind its signal. Sections
 * that the scanner has no data for, such as positions and orders, are filled with null or empty
 * lists. Apart from reading the clock, the result depends only on the arguments.
 */
import type { MarketBar } from '../../../../shared/market-bars';
import type { ScannerRow } from '../../../../shared/scanner';
import { isFigure } from '../../../foundation/format';
import { scannerIntradayBarSize } from '../config';
import { rsiState } from '../figures';

const MAX_BARS = 120;
const MAX_NEWS_ITEMS = 8;

/**
 * A bar needs a date and all four prices, or it's rejected with null. A missing volume doesn't
 * reject it and becomes null.
 */
function normalizeScanBar({ date, open, high, low, close, volume }: MarketBar) {
  if (!date || ![open, high, low, close].every(isFigure)) return null;
  return { date, open, high, low, close, volume: isFigure(volume) ? volume : null };
}

/**
 * Names each field instead of spreading the row, so a new row field isn't sent until it's added
 * here. The news is left out because it has its own section.
 */
function describeQuote(row: ScannerRow) {
  return {
    symbol: row.symbol,
    name: row.name,
    sector: row.sector,
    industry: row.industry,
    quoteType: row.quoteType,
    lastPrice: row.price,
    previousClose: row.previousClose,
    change: row.change,
    changePercent: row.changePercent,
    dayHigh: row.dayHigh,
    dayLow: row.dayLow,
    volume: row.volume,
    avgVolume: row.avgVolume,
    volumeRatio: row.volumeRatio,
    marketCap: row.marketCap,
    fiftyTwoWeekHigh: row.fiftyTwoWeekHigh,
    fiftyTwoWeekLow: row.fiftyTwoWeekLow,
    opportunityScore: row.opportunityScore,
    signal: row.signal,
    alertLevel: row.alertLevel,
    indicators: row.indicators,
  };
}

/**
 * The volume ratio becomes text, for example 2.34 gives `2.3x avg`; the other figures stay
 * numbers. `row` holds what remains after the two destructured fields.
 */
function describeTriggers({ indicators, volumeRatio, ...row }: ScannerRow) {
  return {
    volumeRatio: isFigure(volumeRatio) ? `${volumeRatio.toFixed(1)}x avg` : null,
    rsi: indicators.rsi,
    rsiState: rsiState(indicators.rsi),
    momentumPct: indicators.momentum,
    changePercent: row.changePercent,
    macdHistogram: indicators.macd.histogram,
    bollingerPercentB: indicators.bollinger.percentB,
    vwapDistancePct: indicators.vwapDistance ?? null,
    distanceFrom52wHighPct: row.distanceFromHigh,
    distanceFrom52wLowPct: row.distanceFromLow,
  };
}

/** Converts the row and its bars to the copilot's workspace context. Missing figures stay null. */
export function buildAiReadContext(row: ScannerRow, bars: MarketBar[]) {
  const { symbol, opportunityScore, signal, alertLevel } = row;
  const generatedAt = new Date().toISOString();
  // An empty timestamp also becomes null. Only the chart then falls back to `generatedAt`; the
  // market data and the news keep the null.
  const updatedAt = row.timestamp || null;
  // Cut first, then cleaned, so rejected bars aren't replaced by older ones: 300 bars with 2 bad
  // ones among the last 120 give 118. The empty array makes `flatMap` drop a rejected bar.
  const recentBars = bars.slice(-MAX_BARS).flatMap((bar) => normalizeScanBar(bar) ?? []);
  // Takes the first items in the order given. `latestItemAt` below reads the first one, so it
  // relies on the newest item coming first.
  const news = (row.news ?? []).slice(0, MAX_NEWS_ITEMS);
  return {
    generatedAt,
    selectedSymbol: symbol,
    chart: {
      barSize: scannerIntradayBarSize,
      chartType: 'candlestick',
      lastRealtimeUpdate: updatedAt ?? generatedAt,
      loading: false,
      hoveredBar: null,
      latestBar: recentBars.at(-1) ?? null,
      visibleBars: recentBars,
      recentBars,
      aiDirectionContext: null,
    },
    marketData: {
      liveStatus: 'idle',
      lastRealtimeUpdate: updatedAt,
      selectedSymbolStatus: null,
      selectedSymbolProvider: null,
      selectedSymbolMode: null,
      selectedSymbolDelay: null,
    },
    watchlist: [describeQuote(row)],
    portfolio: null,
    positions: [],
    orders: { selectedSymbol: [], active: [] },
    strategy: { selectedSignals: [], activeRuns: [] },
    news: {
      updatedAt,
      latestItemAt: news[0]?.publishedAt ?? null,
      freshnessWindowHours: 24,
      omittedStaleItemCount: 0,
      brief: null,
      items: news,
    },
    scannerSignal: { opportunityScore, signal, alertLevel, triggers: describeTriggers(row) },
  };
}
