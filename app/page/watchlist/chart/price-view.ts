import { barSizeToSeconds } from '../../../shared/bar-sizes';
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
  const wanted = Math.min(Math.max(count, width / SPACING.most), width / SPACING.least);
  const to = count + ROOM * wanted;
  return { from: to - (1 + ROOM) * wanted, to };
}

/** Room for the bars of the day as they come, until the user looks elsewhere. */
function followView(chart: MarketChart) {
  const timeScale = chart.timeScale();
  let chosen: ViewRange | null = null;

  function isChosen(): boolean {
    const seen = timeScale.getVisibleLogicalRange();
    if (!seen || !chosen) return false;
    return Math.abs(seen.from - chosen.from) < 0.1 && Math.abs(seen.to - chosen.to) < 0.1;
  }
  return {
    isChosen,
    choose(count: number): void {
      chosen = firstView(count, timeScale.width());
      timeScale.setVisibleLogicalRange(chosen);
    },
  };
}

/** The chart with all that comes from a symbol's bars. */
export interface PriceView {
  chart: MarketChart;
  price: ChartSeries;
  setBars: ReturnType<typeof followBars>;
  /** What the user looks at; null while the chart chooses it. */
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
  const view = followView(chart);
  let firstRange = range;
  let count = 0;

  const setBars = followBars({
    drawAll(bars, isNew) {
      setCandles(toCandles(bars));
      volume.setData(toVolumes(bars));
      vwap.setData(vwapPoints(bars));
      count = bars.length;
      if (!isNew || count === 0) return;
      if (firstRange) chart.timeScale().setVisibleLogicalRange(firstRange);
      else view.choose(count);
      firstRange = null;
    },
    drawFrom(bars, index) {
      const changed = bars.slice(index);
      const hasOutgrownView = bars.length > count && view.isChosen();
      count = bars.length;
      updateCandles(toCandles(changed));
      updateFromLast(volume, toVolumes(changed));
      // Before the first trade of the day there is no line to go on with.
      if (!updateFromLast(vwap, vwapPoints(bars, index))) vwap.setData(vwapPoints(bars));
      if (hasOutgrownView) view.choose(count);
    },
  });
  return {
    chart,
    price,
    setBars,
    // Without bars of its own it shows at most those of a comparison.
    getRange: () =>
      count === 0 || view.isChosen() ? null : chart.timeScale().getVisibleLogicalRange(),
  };
}
