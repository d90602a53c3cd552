import type { MarketBar } from '../../../../shared/market-bars';
import { toEpochSeconds } from '../../../../shared/value-readers';
import { repairBarSpikes } from '../../../foundation/bar-repair';
import { logger } from '../config';

/** The bar's start in whole seconds since 1970. */
export const timeOf = ({ date }: MarketBar): number => toEpochSeconds(date);

/**
 * Returns the bars that have a time and all four prices, in time order. Of two bars with the same
 * time the later one stays, so the chart, the statistics and the export all count the same bars. Bad
 * prints of the early premarket are repaired.
 */
export function filterValidBars(bars: readonly MarketBar[] = []): MarketBar[] {
  const timed = bars
    .filter(({ open, high, low, close }) => [open, high, low, close].every(Number.isFinite))
    .map((bar) => ({ bar, time: timeOf(bar) }))
    .filter(({ time }) => time > 0)
    .sort((first, second) => first.time - second.time);
  const unique = timed.filter(({ time }, index) => time !== timed[index + 1]?.time);
  if (unique.length < timed.length) {
    logger.warn(`FullScreen chart collapsed ${timed.length - unique.length} duplicate OHLC bars`);
  }
  return repairBarSpikes(unique.map(({ bar }) => bar));
}
