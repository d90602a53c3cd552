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
 * Where hours, days and months begin on the axis: by the market's clock. By itself the library
 * counts in UTC, so that in winter a new day would begin within the after-hours session.
 */
class MarketTimeScale extends defaultHorzScaleBehavior() {
  override fillWeightsForPoints(points: readonly Mutable<TimeScalePoint>[], startIndex: number) {
    // The weight of a point comes from its distance to the one before.
    const first = Math.max(startIndex - 1, 0);
    const byWallClock = points.slice(first).map((point) => {
      const seconds = (toWallClock((point.originalTime as number) * 1000) ?? 0) / 1000;
      return { ...point, time: this.convertHorzItemToInternal(seconds as UTCTimestamp) };
    });
    super.fillWeightsForPoints(byWallClock, startIndex - first);
    for (const [index, { timeWeight }] of byWallClock.entries()) {
      points[first + index]!.timeWeight = timeWeight;
    }
  }
}

interface MarketScaleBehavior extends IHorzScaleBehavior<number> {
  options(): ChartOptionsImpl<number> & { timeScale: TimeScaleOptions };
}

/** Its times are whole seconds since 1970. */
export function createMarketTimeScale(): MarketScaleBehavior {
  return new MarketTimeScale() as unknown as MarketScaleBehavior;
}
