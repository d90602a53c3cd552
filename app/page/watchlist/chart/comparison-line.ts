/*
 * Draws a second symbol's closing prices as a line over the chart, scaled apart from the main
 * prices. The caller hands each new comparison state to the returned function, which passes the
 * bars through `followBars`, so that a list that continues the last one is redrawn only from its
 * last drawn bar.
 */
import {
  addLineSeries,
  toCandles,
  toCloses,
  updateFromLast,
  type MarketChart,
} from '../../foundation/charts';
import { formatMoney } from '../../foundation/format';
import type { ComparisonState } from '../desk/states';
import { followBars } from './follow-bars';

export type Comparison = Pick<ComparisonState, 'symbol' | 'color' | 'bars'>;

/**
 * Adds the compared symbol as a line with its own price scale on the left. Returns the function
 * that updates it.
 */
export function addComparisonLine(chart: MarketChart): (comparison: Comparison) => void {
  const line = addLineSeries(chart, {
    priceScaleId: 'left',
    priceFormat: {
      type: 'custom',
      minMove: 0.01,
      formatter: (price: number) => formatMoney(price),
    },
  });
  line.priceScale().applyOptions({ scaleMargins: { top: 0.12, bottom: 0.22 } });
  const setBars = followBars({
    drawAll: (bars) => line.setData(toCloses(toCandles(bars))),
    drawFrom: (bars, index) => void updateFromLast(line, toCloses(toCandles(bars.slice(index)))),
  });

  return ({ symbol, color, bars }) => {
    const visible = symbol !== null && bars.length > 0;
    // Without a symbol the line gets an empty list, so no bars of an earlier comparison stay
    // behind.
    setBars(symbol ? bars : []);
    const title = symbol ? `${symbol} $` : '';
    line.applyOptions({ color, visible, lastValueVisible: visible, title });
    chart.priceScale('left').applyOptions({ visible });
  };
}
