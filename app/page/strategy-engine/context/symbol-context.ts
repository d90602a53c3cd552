import type { MarketBar } from '../../../shared/market-bars';
import { formatEtTimestamp } from '../../../shared/market-time';
import type {
  DailyIndicatorSummary,
  StrategyBarSeries,
  StrategySymbolContext,
} from '../../../shared/strategy-context';
import { normalizeSymbol } from '../../../shared/symbols';
import { readText } from '../../../shared/value-readers';
import { createLazyFields } from '../lazy-fields';
import type { SymbolInput } from './context-input';
import { dailyIndicatorSummary } from './daily-summary';

/** Turns `5  Mins` into `5 mins`. */
export function normalizeBarSeriesKey(barSize: string): string {
  return readText(barSize).trim().replace(/\s+/g, ' ').toLowerCase();
}

/** Without the summary of its daily bars. */
export function buildSymbolContext(input: SymbolInput): StrategySymbolContext {
  const { watchItem, lastRealtimeUpdate } = input;
  const { maxRecentBars = 0 } = input;
  const limit = (bars: MarketBar[]) => (maxRecentBars >= 1 ? bars.slice(-maxRecentBars) : bars);
  const recentBars = limit(input.signalBars);
  const barSeries: StrategyBarSeries = {
    [normalizeBarSeriesKey(input.chartBarSize)]: recentBars,
    '1 min': recentBars,
  };
  for (const [barSize, bars] of Object.entries(input.barSeries ?? {})) {
    barSeries[normalizeBarSeriesKey(barSize)] = limit(bars);
  }

  const latestBar = recentBars.at(-1) ?? null;
  const price = watchItem?.lastPrice ?? latestBar?.close ?? null;
  const previousClose = watchItem?.previousClose ?? null;
  const lastUpdate = watchItem?.lastUpdate ?? lastRealtimeUpdate ?? latestBar?.date ?? null;
  return {
    symbol: normalizeSymbol(input.symbol),
    latestBar,
    recentBars,
    bars: recentBars,
    barSeries,
    missingBars: input.missingBars ?? {},
    price,
    currentPrice: price,
    lastPrice: price,
    close: latestBar?.close ?? price,
    previousClose,
    symbolSnapshot: {
      lastPrice: price,
      previousClose,
      change: watchItem?.change ?? null,
      changePercent: watchItem?.changePercent ?? null,
      volume: watchItem?.volume ?? latestBar?.volume ?? null,
      lastUpdate,
      lastUpdateEt: formatEtTimestamp(lastUpdate),
      status: watchItem?.status ?? (latestBar ? 'streaming' : null),
    },
  };
}

type WithDailyBars = Pick<StrategySymbolContext, 'barSeries' | 'price'>;

const defineDailySummary = createLazyFields<WithDailyBars, { daily: DailyIndicatorSummary | null }>(
  { daily: ({ barSeries, price }) => dailyIndicatorSummary(barSeries['1 day'] ?? [], price) },
);

/** Adds the summary, computed on first read, if there are daily bars. */
export function addDailySummary(context: WithDailyBars): void {
  if (context.barSeries['1 day']?.length) defineDailySummary(context, context);
}
