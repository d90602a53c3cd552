import type { MarketBar } from '../../../shared/market-bars';
import { formatEtTimestamp } from '../../../shared/market-time';
import type { StrategyBarSeries, StrategySymbolContext } from '../../../shared/strategy-context';
import { normalizeSymbol } from '../../../shared/symbols';
import { readText } from '../../../shared/value-readers';
import type { SymbolInput } from './context-input';
import { dailyIndicatorSummary } from './daily-summary';

/** Turns `5  Mins` into `5 mins`. */
export function normalizeBarSeriesKey(barSize: string): string {
  return readText(barSize).trim().replace(/\s+/g, ' ').toLowerCase();
}

/**
 * Copies the newest bars, because the page keeps changing its own. A list that is passed several
 * times is copied once.
 */
function createBarCopier(maxRecentBars?: number): (bars: MarketBar[]) => MarketBar[] {
  const newest = maxRecentBars !== undefined && maxRecentBars >= 1 ? maxRecentBars : Infinity;
  const copies = new Map<MarketBar[], MarketBar[]>();
  return (bars) => {
    let copy = copies.get(bars);
    if (!copy) {
      copy = bars.slice(-newest).map(copyBar);
      copies.set(bars, copy);
    }
    return copy;
  };
}

/**
 * Lists the fields, because objects copied by spreading are a hundred times slower to read once
 * frozen.
 */
function copyBar({ date, open, high, low, close, volume }: MarketBar): MarketBar {
  return { date, open, high, low, close, volume };
}

export function buildSymbolContext(input: SymbolInput): StrategySymbolContext {
  const { watchItem, lastRealtimeUpdate } = input;
  const copyBars = createBarCopier(input.maxRecentBars);
  const recentBars = copyBars(input.signalBars);
  const barSeries: StrategyBarSeries = {
    [normalizeBarSeriesKey(input.chartBarSize)]: recentBars,
    '1 min': recentBars,
  };
  for (const [barSize, bars] of Object.entries(input.barSeries ?? {})) {
    barSeries[normalizeBarSeriesKey(barSize)] = copyBars(bars);
  }

  const latestBar = recentBars.at(-1) ?? null;
  const price = watchItem?.lastPrice ?? latestBar?.close ?? null;
  const previousClose = watchItem?.previousClose ?? null;
  const lastUpdate = watchItem?.lastUpdate ?? lastRealtimeUpdate ?? latestBar?.date ?? null;
  const daily = dailyIndicatorSummary(barSeries['1 day'] ?? [], price);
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
    ...(daily && { daily }),
  };
}
