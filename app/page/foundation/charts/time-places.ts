import { MismatchDirection, type Logical } from 'lightweight-charts';
import type { MarketChart } from './create-market-chart';
import type { ChartSeries } from './series';

/**
 * Maps times to pixels between the series' bars and after its last one; the chart itself only
 * locates bars. Pixels count from the left edge of the price pane.
 */
export function createTimePlaces(chart: MarketChart, series: ChartSeries, barSeconds: number) {
  const timeScale = chart.timeScale();
  const barAt = (index: number) => series.dataByIndex(index, MismatchDirection.NearestLeft);
  // Only for whole numbers.
  const xOf = (index: number) => timeScale.logicalToCoordinate(index as Logical);

  return {
    /** Null while the chart is empty, and to the left of the first bar. */
    toX: (time: number): number | null => {
      // The bar at or after this time, or else the last bar.
      const index = timeScale.timeToIndex(time, true);
      const bar = index === null ? null : barAt(index);
      if (index === null || !bar) return null;
      const distance = (time - bar.time) / barSeconds;
      if (index === 0 && distance < 0) return null;
      const [x, next] = [xOf(index), xOf(index + 1)];
      if (x === null || next === null) return null;
      // A time within a gap maps to the bar before it.
      return x + Math.max(distance, -1) * (next - x);
    },

    /** Null to the left of the first bar. */
    toTime: (x: number): number | null => {
      const time = timeScale.coordinateToTime(x);
      if (time !== null) return time;
      const last = barAt(Number.MAX_SAFE_INTEGER);
      const lastIndex = last && timeScale.timeToIndex(last.time);
      const distance = Number(timeScale.coordinateToLogical(x)) - (lastIndex ?? Infinity);
      return last && distance > 0 ? last.time + distance * barSeconds : null;
    },
  };
}
