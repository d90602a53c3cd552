import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import type { Point } from '../../foundation/charts';

/**
 * Returns the VWAP since the first bar, extended hours included, for the bars from an index on.
 * There are no points before the first trade.
 */
export function vwapPoints(bars: readonly MarketBar[], from = 0): Point[] {
  const points: Point[] = [];
  let paid = 0;
  let traded = 0;
  for (const [index, { date, high, low, close, volume }] of bars.entries()) {
    paid += ((high + low + close) / 3) * Math.max(0, volume);
    traded += Math.max(0, volume);
    if (index < from || traded === 0) continue;
    const time = toEpochSeconds(date);
    // A chart accepts one point per second.
    if (points.at(-1)?.time === time) points.pop();
    points.push({ time, value: paid / traded });
  }
  return points;
}
