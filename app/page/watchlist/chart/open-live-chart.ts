/*
 * Assembles the live chart from its parts: the price view, the comparison line, order lines, price
 * levels and a canvas layer for other drawings. Data enters through the setters of the returned
 * object, while clicks, hovered times and visible bars leave through the listeners in the options.
 * `bars` and `drawn` hold the latest state, because the chart calls back for repaints and range
 * changes at its own times. The caller must call `remove` when done.
 */
import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import {
  createPriceLines,
  createTimePlaces,
  drawOnChart,
  LineStyle,
  tokenColor,
} from '../../foundation/charts';
import type { VisibleChartBar } from '../types';
import { addComparisonLine } from './comparison-line';
import type { ChartPoint } from './drawings';
import type { Box } from './label-placer';
import { showOrderLines, type OrderLinesOptions } from './order-lines';
import { paintDrawings, type Drawn } from './paint-drawings';
import { openPriceView, type PriceViewOptions } from './price-view';
import { captureClicks } from './capture-clicks';
import { pickVisibleBars } from './visible-bars';

export interface LiveChartListeners extends Pick<
  OrderLinesOptions,
  'isDrawing' | 'onOrderEdit' | 'getTranslate'
> {
  onPress: (point: ChartPoint) => void;
  /** The elements that cover the chart. */
  getOverlays: () => Iterable<Element>;
  /** The time under the pointer, in seconds since 1970. */
  onHover: (time: number | null) => void;
  /** Called after each scroll or zoom, and for new bars. */
  onVisibleBars: (bars: VisibleChartBar[]) => void;
}

export type LiveChart = ReturnType<typeof openLiveChart>;

/** Opens the live chart. It works without React, so that prices don't wait for a render. */
export function openLiveChart(place: HTMLElement, options: PriceViewOptions & LiveChartListeners) {
  const { barSize, isDrawing, onPress, onHover, onVisibleBars } = options;
  const { chart, price, setBars, getRange } = openPriceView(place, options);
  const setComparison = addComparisonLine(chart);
  const timeScale = chart.timeScale();
  // A bar size without a known length is treated as one minute.
  const { toX, toTime } = createTimePlaces(chart, price, barSizeToSeconds(barSize) ?? 60);
  const toY = (value: number) => price.priceToCoordinate(value);

  /** In pixels from the upper left corner of the price pane. */
  function getCovered(): Box[] {
    const { left, top } = place.getBoundingClientRect();
    // The pane begins to the right of the left scale, which is shown only with a comparison. With
    // the place at 100 and a scale 50 wide, an overlay at 170 gets x = 20.
    const paneLeft = left + chart.priceScale('left').width();
    const logos = chart.chartElement().querySelectorAll('a');
    return [...options.getOverlays(), ...logos].map((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return { x: x - paneLeft, y: y - top, width, height };
    });
  }

  const orderLines = showOrderLines({ place, series: price, getCovered, ...options });
  const levels = createPriceLines<number>(price);
  let drawn: Drawn = { drawings: [], trendlineStart: null, annotations: [] };
  const places = { toX, toY, getCovered };
  const redraw = drawOnChart(price, (canvas) => paintDrawings(canvas, drawn, places));

  function drawLevels(): void {
    const horizontals = drawn.drawings.filter((drawing) => drawing.kind === 'horizontal');
    const look = { color: tokenColor('info'), lineWidth: 1, lineStyle: LineStyle.Dashed } as const;
    // Keyed by price, so two levels at 150 share one line.
    levels.set(new Map(horizontals.map(({ price }) => [price, { price, ...look }])));
  }

  chart.subscribeCrosshairMove(({ time }) => onHover(time ?? null));
  const stopCapturing = captureClicks({
    place,
    chart,
    isDrawing,
    onPress({ x, y }) {
      // A click that has no time or no price is dropped, so that a drawing's points can be found
      // again at any zoom.
      const [time, value] = [toTime(x), price.coordinateToPrice(y)];
      if (time !== null && value !== null) onPress({ time, price: value });
    },
  });

  let bars: readonly MarketBar[] = [];
  // Reads `bars` at the time of the call, so a scroll reports from the newest list.
  const reportView = () => onVisibleBars(pickVisibleBars(bars, timeScale.getVisibleRange()));
  timeScale.subscribeVisibleTimeRangeChange(reportView);

  return {
    setBars(changed: readonly MarketBar[]): void {
      // Stored before drawing, since new bars can move the visible range and so call `reportView`
      // at once. The call below is still needed: a change to the last bar alone may leave the
      // range as it is.
      bars = changed;
      setBars(changed);
      reportView();
    },
    setComparison,
    setOrders: orderLines.set,
    setDrawn(changed: Drawn): void {
      // Both calls below read `drawn`, so it must be replaced first.
      drawn = changed;
      drawLevels();
      redraw();
    },
    getRange,
    remove(): void {
      // Dragging and click capture work on the chart, so they end before it is removed.
      orderLines.remove();
      stopCapturing();
      chart.remove();
    },
  };
}
