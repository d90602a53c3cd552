import type { IPriceLine } from 'lightweight-charts';
import { drawOnChart } from './draw-on-chart';
import type { ChartSeries } from './series';

type LineOptions = Parameters<ChartSeries['createPriceLine']>[0];

export interface PriceLines<Key> {
  lines: ReadonlyMap<Key, IPriceLine>;
  /**
   * Shows exactly the given lines. Existing lines are updated in place, so that they don't flicker.
   */
  set: (wanted: ReadonlyMap<Key, LineOptions>) => void;
}

export function createPriceLines<Key>(series: ChartSeries): PriceLines<Key> {
  const lines = new Map<Key, IPriceLine>();
  // The chart moves overlapping labels apart, and those beyond its edge into view with it.
  drawOnChart(series, ({ height }) => {
    for (const line of lines.values()) {
      const { price, axisLabelVisible } = line.options();
      const y = series.priceToCoordinate(price);
      const isVisible = y !== null && y >= 0 && y <= height;
      if (isVisible !== axisLabelVisible) line.applyOptions({ axisLabelVisible: isVisible });
    }
  });
  return {
    lines,
    set(wanted) {
      for (const [key, line] of lines) {
        if (wanted.has(key)) continue;
        series.removePriceLine(line);
        lines.delete(key);
      }
      for (const [key, options] of wanted) {
        const line = lines.get(key);
        if (line) line.applyOptions(options);
        else lines.set(key, series.createPriceLine(options));
      }
    },
  };
}
