import {
  addLineSeries,
  LineStyle,
  tokenColor,
  type ChartSeries,
  type MarketChart,
} from '../../../foundation/charts';
import type { IndicatorDefinition } from './indicator-definitions';

const RSI_PANE_HEIGHT_PX = 140;

const rsiLevels = [
  { price: 70, token: 'loss', title: '70' },
  { price: 50, token: 'muted', title: '' },
  { price: 30, token: 'gain', title: '30' },
] as const;

function createRsiPane(chart: MarketChart, line: ChartSeries<'Line'>): void {
  line.moveToPane(1);
  line.applyOptions({
    lastValueVisible: true,
    // A fixed range keeps the levels visible.
    autoscaleInfoProvider: () => ({ priceRange: { minValue: 0, maxValue: 100 } }),
  });
  line.priceScale().applyOptions({ scaleMargins: { top: 0.1, bottom: 0.1 } });
  for (const { price, token, title } of rsiLevels) {
    line.createPriceLine({
      price,
      title,
      color: tokenColor(token, 0.6),
      lineWidth: 1,
      lineStyle: LineStyle.Dashed,
      axisLabelVisible: title !== '',
    });
  }
  sizeRsiPane(chart);
}

/** The library sizes panes by proportion, so this is called again after each resize. */
export function sizeRsiPane(chart: MarketChart): void {
  const [pricePane, rsiPane] = chart.panes();
  if (!pricePane || !rsiPane) return;
  const height = chart.chartElement().parentElement!.clientHeight - chart.timeScale().height();
  const factor = Math.max(height / RSI_PANE_HEIGHT_PX - 1, 1) * rsiPane.getStretchFactor();
  // Setting it repaints the chart, even if the value is unchanged.
  if (factor !== pricePane.getStretchFactor()) pricePane.setStretchFactor(factor);
}

/** Adds the indicator's empty lines, in the order in which it computes them. */
export function addIndicatorLines(
  chart: MarketChart,
  { key, label, color: token }: IndicatorDefinition,
): ChartSeries<'Line'>[] {
  const color = tokenColor(token);
  if (key === 'bb') {
    const band = { color, lineWidth: 1, lineStyle: LineStyle.Dashed } as const;
    return [addLineSeries(chart, band), addLineSeries(chart, band)];
  }
  const line = addLineSeries(chart, { color, title: label, lastValueVisible: key === 'vwap' });
  if (key === 'rsi') createRsiPane(chart, line);
  return [line];
}
