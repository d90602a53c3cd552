/*
 * Condenses the scanner rows and the market model into the plain object that `useMarketStory`
 * posts as the request's context. `buildMarketStoryContext` first settles one trading day, then
 * decides whether the rows belong to it. The movers and the watch items' changes come from those
 * rows, while the other parts come from the model. Most figures pass through `rounded`, so a
 * missing one arrives as null.
 */
import { etDateOf } from '../../../../shared/market-time';
import { newestPriceTime, type ScannerRow } from '../../../../shared/scanner';
import { isFigure, type Figure } from '../../../foundation/format';
import { figureOrNull } from '../figures';
import type { MarketIntelligenceModel } from '../types';

const MAX_MOVERS = 8;
const MAX_BREADTH_SAMPLES = 12;

/**
 * Keeps two decimals: 1.2345 becomes 123.45, then 123, then 1.23.
 */
const rounded = (value: Figure) => (isFigure(value) ? Math.round(value * 100) / 100 : null);

function describeTopMovers(stocks: ScannerRow[]) {
  // The filter runs first: it makes the `!` in the sort valid, and its new array keeps the sort
  // from reordering the caller's rows. Ranking ignores the sign, so -6 comes before 4. Missing
  // figures get neutral values, such as 50 for the RSI and 1 for the volume ratio.
  return stocks
    .filter((row) => row.symbol && isFigure(row.changePercent))
    .sort((a, b) => Math.abs(b.changePercent!) - Math.abs(a.changePercent!))
    .slice(0, MAX_MOVERS)
    .map((row) => ({
      symbol: row.symbol,
      name: row.name || row.symbol,
      sector: row.sector || 'Unknown',
      changePct: rounded(row.changePercent),
      opportunityScore: Math.round(figureOrNull(row.opportunityScore) ?? 0),
      signal: row.signal || 'NEUTRAL',
      volumeRatio: rounded(row.volumeRatio) ?? 1,
      rsi: Math.round(figureOrNull(row.indicators?.rsi) ?? 50),
    }));
}

/** A compact copy of the page's data, which the agent uses to write the story. */
export function buildMarketStoryContext(stocks: ScannerRow[], model: MarketIntelligenceModel) {
  const { breadth, breadthTrend, indices, macro, sectors, capitalFlow, pricedAt } = model;
  const rowsPricedAt = newestPriceTime(stocks);
  // Without a time for the index quotes, the rows set the day themselves and are therefore kept.
  // With quotes from Tuesday and rows from Monday, the day is Tuesday and the rows are dropped,
  // which empties both `topMovers` and `aiWatch`.
  const sessionDate = etDateOf(pricedAt ?? rowsPricedAt);
  // Older rows would mix two sessions in one story.
  const rows = etDateOf(rowsPricedAt) === sessionDate ? stocks : [];
  // Gives null for a symbol that has no row, which then replaces the watch item's own change.
  const changeOf = (symbol: string) =>
    rounded(rows.find((row) => row.symbol === symbol)?.changePercent);
  const vix = indices.find(({ label }) => /vix/i.test(label));
  return {
    /** The trading day of the prices. Before the open it is the previous one. */
    sessionDate,
    deterministicRegime: model.hero.regime,
    deterministicConfidence: model.hero.confidence,
    breadth: {
      advancingPct: breadth.advancingPct,
      advancing: breadth.advancing,
      declining: breadth.declining,
      source: breadth.source,
      session: breadth.session ?? 'regular',
    },
    indices,
    vix: vix ? { value: vix.value, changePct: vix.changePct } : null,
    macro: macro.map(({ key, label, format, value, changePct, pricedAt: quotedAt }) => ({
      key,
      label,
      format,
      value: rounded(value),
      changePct: rounded(changePct),
      date: etDateOf(quotedAt),
    })),
    sectors: sectors.map(({ symbol, label, changePct, change5dPct }) => ({
      symbol,
      label,
      changePct: rounded(changePct),
      change5dPct: rounded(change5dPct),
    })),
    breadthTrend: breadthTrend && {
      samples: breadthTrend.samples
        .slice(-MAX_BREADTH_SAMPLES)
        .map(({ t, advancingPct }) => ({ t, advancingPct })),
      previousCloseAdvancingPct: breadthTrend.previous?.advancingPct ?? null,
    },
    capitalFlow: capitalFlow.map((group) => ({
      theme: group.label,
      direction: group.direction,
      strength: rounded(group.strength),
      avgChangePct: rounded(group.avgChangePct),
      avgVolumeRatio: rounded(group.avgVolumeRatio),
      flowScore: rounded(group.flowScore),
      sampleSize: group.sampleSize,
      source: group.source,
      instruments: group.instruments.map(({ symbol, changePct, volumeRatio, dollarVolume }) => ({
        symbol,
        changePct: rounded(changePct),
        volumeRatio: rounded(volumeRatio),
        dollarVolume: rounded(dollarVolume),
      })),
    })),
    topMovers: describeTopMovers(rows),
    aiWatch: rows.length
      ? model.aiWatch.map((item) => ({ ...item, changePct: changeOf(item.symbol) }))
      : [],
    scannedCount: model.liveCount,
  };
}

/**
 * Derived from the return value, so changing a field above also changes what `buildContext` must
 * supply in `useMarketStory`.
 */
export type MarketStoryContext = ReturnType<typeof buildMarketStoryContext>;
