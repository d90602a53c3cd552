import {
  defaultHorzScaleBehavior,
  type ChartOptionsImpl,
  type IHorzScaleBehavior,
  type Mutable,
  type TimeScaleOptions,
  type TimeScalePoint,
  type UTCTimestamp,
} from 'lightweight-charts';
import { toWallClock } from '../../../shared/market-time';

/**
 * Starts the axis's hours, days and months in Eastern Time. The library defaults to UTC, where in
 * winter a new day would begin during the after-hours session.
 */
class MarketTimeScale extends defaultHorzScaleBehavior() {
  override fillWeightsForPoints(points: readonly Mutable<TimeScalePoint>[], startIndex: number) {
    // A tick's weight depends on its distance to the previous point.
    const first = Math.max(startIndex - 1, 0);
    const byWallClock = points.slice(first).map((point) => {
      const seconds = (toWallClock((point.originalTime as number) * 1000) ?? 0) / 1000;
      const time = this.convertHorzItemToInternal(seconds as UTCTimestamp);
      return { time, timeWeight: point.timeWeight, originalTime: point.originalTime };
    });
    super.fillWeightsForPoints(byWallClock, startIndex - first);
    byWallClock.forEach(({ timeWeight }, index) => {
      points[first + index]!.timeWeight = timeWeight;
    });
  }
}

interface MarketScaleBehavior extends IHorzScaleBehavior<number> {
  options(): ChartOptionsImpl<number> & { timeScale: TimeScaleOptions };
}

/** Its times are whole epoch seconds. */
export function createMarketTimeScale(): MarketScaleBehavior {
  return new MarketTimeScale() as unknown as MarketScaleBehavior;
}
