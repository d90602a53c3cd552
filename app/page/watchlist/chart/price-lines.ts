import type { ChartSeries, IPriceLine } from '../../foundation/charts';

type LineOptions = Parameters<ChartSeries['createPriceLine']>[0];

export interface PriceLines<Key> {
  /** The lines on the chart, by key. */
  lines: ReadonlyMap<Key, IPriceLine>;
  /**
   * Shows exactly the given lines. Existing lines are updated in place, so that they don't flicker.
   */
  set: (wanted: ReadonlyMap<Key, LineOptions>) => void;
}

export function createPriceLines<Key>(series: ChartSeries): PriceLines<Key> {
  const lines = new Map<Key, IPriceLine>();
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
