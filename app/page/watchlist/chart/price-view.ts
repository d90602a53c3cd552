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
  type ChartSeries,
  type MarketChart,
  type PriceChartType,
} from '../../foundation/charts';
import { followBars } from './follow-bars';
import { vwapPoints } from './vwap';

/** What the chart looks at, in bars since the first one. */
export interface ViewRange {
  from: number;
  to: number;
}

export interface PriceViewOptions {
  type: PriceChartType;
  barSize: string;
  /** What to look at when the first bars come. */
  range: ViewRange | null;
}

/** Pixels from one bar to the next: narrower ones are no candles any more, wider ones are blocks. */
const SPACING = { least: 4, most: 24 };
/** Room behind the newest bar, as a part of the whole. */
const ROOM = 0.06;

/** All bars, or the newest of them when they would be too narrow. */
function firstView(count: number, width: number): ViewRange {
  const wanted = clamp(count, width / SPACING.most, width / SPACING.least);
  const to = count + ROOM * wanted;
  return { from: to - (1 + ROOM) * wanted, to };
}

/** Finds room for the bars of the day as they come, until the user zooms or scrolls. */
function keepView(chart: MarketChart, range: ViewRange | null) {
  const timeScale = chart.timeScale();
  let wanted = range;
  let isUsers = range !== null;
  const leave = () => (isUsers = true);
  const element = chart.chartElement();
  element.addEventListener('wheel', leave, { passive: true });
  element.addEventListener('pointermove', ({ buttons }) => buttons > 0 && leave());

  return {
    /** The user's view comes back once; a new day begins with all its bars in sight. */
    show(count: number, isNew: boolean): void {
      if (count === 0 || (isUsers && !isNew)) return;
      timeScale.setVisibleLogicalRange(wanted ?? firstView(count, timeScale.width()));
      isUsers = wanted !== null;
      wanted = null;
    },
    getRange: () => wanted ?? (isUsers ? timeScale.getVisibleLogicalRange() : null),
  };
}

/** The chart with all that comes from a symbol's bars. */
export interface PriceView {
  chart: MarketChart;
  price: ChartSeries;
  setBars: ReturnType<typeof followBars>;
  /** What the user has chosen to look at, if anything. */
  getRange: () => ViewRange | null;
}

export function openPriceView(
  place: HTMLElement,
  { type, barSize, range }: PriceViewOptions,
): PriceView {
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
      // Before the first trade of the day there is no line to go on with.
      if (!updateFromLast(vwap, vwapPoints(bars, index))) vwap.setData(vwapPoints(bars));
      if (changed.length > 1) view.show(bars.length, false);
    },
  });
  return { chart, price, setBars, getRange: view.getRange };
}
