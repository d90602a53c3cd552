import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { clamp } from '../../../shared/clamp';
import {
  addLineSeries,
  addPriceSeries,
  addVolumeSeries,
  createMarketChart,
  toCandles,
  tokenColor,
  toVolumes,
  updateFromLast,
  type MarketChart,
  type PriceChartType,
} from '../../foundation/charts';
import { followBars } from './follow-bars';
import { vwapPoints } from './vwap';

/** The visible range, in bars since the first one. */
export interface ViewRange {
  from: number;
  to: number;
}

export interface PriceViewOptions {
  type: PriceChartType;
  barSize: string;
  /** The view for the first bars; null to fit them. */
  range: ViewRange | null;
}

/** Pixels between bars. Narrower candles can't be told apart, wider ones look like blocks. */
const SPACING = { least: 4, most: 24 };
/** Space to the right of the newest bar, as a fraction of the bars in view. */
const ROOM = 0.06;

/** Fits all bars, or only the newest if they would be too narrow. */
function firstView(count: number, width: number): ViewRange {
  const wanted = clamp(count, width / SPACING.most, width / SPACING.least);
  const to = count + ROOM * wanted;
  return { from: to - (1 + ROOM) * wanted, to };
}

/** Keeps all bars of the day in view as they arrive, until the user zooms or scrolls. */
function keepView(chart: MarketChart, range: ViewRange | null) {
  const timeScale = chart.timeScale();
  let wanted = range;
  let isUserView = range !== null;
  const markUserView = () => (isUserView = true);
  const element = chart.chartElement();
  element.addEventListener('wheel', markUserView, { passive: true });
  element.addEventListener('pointermove', ({ buttons }) => buttons > 0 && markUserView());

  return {
    /** Restores the user's view once. Another symbol or day starts with all its bars in view. */
    show(count: number, isNew: boolean): void {
      if (count === 0 || (isUserView && !isNew)) return;
      timeScale.setVisibleLogicalRange(wanted ?? firstView(count, timeScale.width()));
      isUserView = wanted !== null;
      wanted = null;
    },
    /** The view that the user has chosen; null if none. */
    getRange: () => wanted ?? (isUserView ? timeScale.getVisibleLogicalRange() : null),
  };
}

/** Opens the chart with all series that are computed from a symbol's bars. */
export function openPriceView(place: HTMLElement, { type, barSize, range }: PriceViewOptions) {
  const chart = createMarketChart(place, {
    timeScale: {
      secondsVisible: (barSizeToSeconds(barSize) ?? 60) < 60,
    },
  });
  const volume = addVolumeSeries(chart);
  const { series: price, setCandles, updateCandles } = addPriceSeries(chart, type);
  const vwap = addLineSeries(chart, {
    color: tokenColor('warn'),
    title: 'VWAP',
    lastValueVisible: true,
  });
  const view = keepView(chart, range);

  const setBars = followBars({
    drawAll(bars, isNew) {
      setCandles(toCandles(bars));
      volume.setData(toVolumes(bars));
      vwap.setData(vwapPoints(bars));
      view.show(bars.length, isNew);
    },
    drawFrom(bars, index) {
      const changed = bars.slice(index);
      updateCandles(toCandles(changed));
      updateFromLast(volume, toVolumes(changed));
      // Before the first trade of the day there is no VWAP line to continue.
      if (!updateFromLast(vwap, vwapPoints(bars, index))) vwap.setData(vwapPoints(bars));
      if (changed.length > 1) view.show(bars.length, false);
    },
  });
  return { chart, price, setBars, getRange: view.getRange };
}
