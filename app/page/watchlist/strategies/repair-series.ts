import type { MarketBar } from '../../../shared/market-bars';
import { createLogger } from '../../foundation/logger';
import { correctBars } from '../bars/correct-bars';
import { fetchNewestBars } from '../bars/fetch-newest-bars';
import { isMarketClosed } from '../market-day';
import type { StrategySeries, StrategySubscriptionPair } from '../types';

/** One request at a time, so that a hundred series don't overload the provider. */
const BETWEEN_REPAIRS_MS = 5_000;
/** How soon the same series is repaired again. */
const REPAIR_AGAIN_MS = 60_000;

const logger = createLogger('WatchList');

interface Repair {
  /** The time up to which the bars have been corrected. */
  correctedUntil: number;
  /** As `performance.now()` returns it, which no change of the clock affects. */
  triedAt: number;
  /** As of the last correction. */
  bars: MarketBar[];
}

interface SeriesRepair {
  pairs: readonly StrategySubscriptionPair[];
  getSeries: (pair: StrategySubscriptionPair) => StrategySeries | undefined;
  setBars: (pair: StrategySubscriptionPair, bars: MarketBar[]) => void;
}

/**
 * Corrects the live bars of each series with fetched ones, in turn, while the series grows. Returns
 * the stop function.
 */
export function repairSeries({ pairs, getSeries, setBars }: SeriesRepair): () => void {
  const repairs = new Map<StrategySubscriptionPair, Repair>();
  let isBusy = false;
  let isOver = false;

  function findDue(): [StrategySubscriptionPair, Repair] | undefined {
    const now = performance.now();
    const due: [StrategySubscriptionPair, Repair][] = [];
    for (const pair of pairs) {
      const series = getSeries(pair);
      if (series?.history !== 'loaded' || isMarketClosed(pair.symbol)) continue;
      const repair = repairs.get(pair) ?? {
        correctedUntil: Date.now(),
        triedAt: now,
        bars: series.bars,
      };
      repairs.set(pair, repair);
      const hasGrown = repair.bars !== series.bars;
      if (hasGrown && now - repair.triedAt >= REPAIR_AGAIN_MS) due.push([pair, repair]);
    }
    return due.sort(([, first], [, second]) => first.triedAt - second.triedAt)[0];
  }

  async function repairNext(): Promise<void> {
    const due = isBusy ? undefined : findDue();
    if (!due) return;
    isBusy = true;
    const [pair, repair] = due;
    const { symbol, barSize } = pair;
    repair.triedAt = performance.now();
    const startedAt = Date.now();
    try {
      const fetched = await fetchNewestBars(
        symbol,
        barSize,
        // Later than now after the clock was set back.
        Math.min(repair.correctedUntil, startedAt),
      );
      const series = isOver ? undefined : getSeries(pair);
      if (!series) return;
      repair.bars = correctBars(series.bars, fetched);
      if (repair.bars !== series.bars) setBars(pair, repair.bars);
      repair.correctedUntil = startedAt;
    } catch (error) {
      logger.warn(`Failed to correct the ${barSize} bars of ${symbol}:`, error);
    } finally {
      isBusy = false;
    }
  }

  const timer = setInterval(() => void repairNext(), BETWEEN_REPAIRS_MS);
  return () => {
    isOver = true;
    clearInterval(timer);
  };
}
