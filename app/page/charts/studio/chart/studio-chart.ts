import { barSizeToSeconds } from '../../../../shared/bar-sizes';
import type { MarketBar } from '../../../../shared/market-bars';
import {
  addPriceSeries,
  addVolumeSeries,
  continuesBars,
  createMarketChart,
  toCandles,
  toVolumes,
  type ChartSeries,
  type Point,
  type PriceChartType,
} from '../../../foundation/charts';
import { isSecondsBarSize } from '../state/date-range';
import type { IndicatorFlags, StudioState } from '../types';
import { chartIndicatorDefinitions, type IndicatorDefinition } from './indicator-definitions';
import { addIndicatorLines, sizeRsiPane } from './indicator-lines';

const MIN_LIVE_BARS_IN_VIEW = 30;
/** Room after the last bar for the indicators' titles, as a share of the bars in view. */
const RIGHT_MARGIN = 0.1;
const MIN_LIVE_LINE_BARS = 1000;
const DAY_SECONDS = 86_400;

export type ChartInput = Pick<
  StudioState,
  'bars' | 'loadedInfo' | 'indicators' | 'mode' | 'liveDuration'
>;

/** Draws the bars of one load. `onHover` gets the index of the bar under the crosshair. */
export function createStudioChart(
  place: HTMLElement,
  type: PriceChartType,
  onHover: (index: number | null) => void,
) {
  const chart = createMarketChart(place, { layout: { panes: { enableResize: false } } });
  const price = addPriceSeries(chart, type);
  const volume = addVolumeSeries(chart);
  /** Only the indicators that are on: a year of minutes is costly even in a hidden series. */
  const shown = new Map<IndicatorDefinition, ChartSeries<'Line'>[]>();
  let drawn: ChartInput | null = null;
  /** The time of each drawn bar. */
  let times: number[] = [];
  /** The index of the bar at which the indicators' lines start; see `findLinesStart`. */
  let linesStart = 0;

  chart.subscribeCrosshairMove(({ time, logical }) => {
    onHover(time === undefined ? null : (logical ?? null));
  });
  chart.timeScale().subscribeVisibleLogicalRangeChange((view) => {
    if (drawn && view && Math.max(view.from - 1, 0) < linesStart) redrawIndicators(drawn.bars);
  });
  const resizes = new ResizeObserver(() => sizeRsiPane(chart));
  resizes.observe(place);

  function toPoints(values: number[], from: number): Point[] {
    const points: Point[] = [];
    for (let index = from; index < values.length; index += 1) {
      const value = values[index]!;
      if (Number.isFinite(value)) points.push({ time: times[index]!, value });
    }
    return points;
  }

  /**
   * On each tick the library rebuilds every point of a line, in view or not. So live lines reach
   * back only twice as far as the view, and are extended when the user scrolls to their start.
   */
  function findLinesStart(): number {
    if (drawn?.loadedInfo?.mode === 'historical') return 0;
    const viewStart = chart.timeScale().getVisibleLogicalRange()?.from ?? times.length;
    const count = Math.max(2 * Math.ceil(times.length - viewStart), MIN_LIVE_LINE_BARS);
    return Math.max(times.length - count, 0);
  }

  function drawIndicator(indicator: IndicatorDefinition, bars: MarketBar[]): void {
    const values = indicator.compute(bars);
    shown.get(indicator)?.forEach((line, index) => {
      line.setData(toPoints(values[index]!, linesStart));
    });
  }

  function redrawIndicators(bars: MarketBar[]): void {
    linesStart = findLinesStart();
    for (const indicator of shown.keys()) drawIndicator(indicator, bars);
  }

  function hideIndicators(flags: IndicatorFlags): void {
    for (const [indicator, lines] of shown) {
      if (flags[indicator.key]) continue;
      for (const line of lines) chart.removeSeries(line);
      shown.delete(indicator);
    }
  }

  function showIndicators({ indicators, bars }: ChartInput): void {
    for (const indicator of chartIndicatorDefinitions) {
      if (!indicators[indicator.key] || shown.has(indicator)) continue;
      shown.set(indicator, addIndicatorLines(chart, indicator));
      drawIndicator(indicator, bars);
    }
  }

  function redrawStudioSeries(bars: MarketBar[]): void {
    const candles = toCandles(bars);
    times = candles.map(({ time }) => time);
    price.setCandles(candles);
    volume.setData(toVolumes(bars));
    redrawIndicators(bars);
  }

  function updateLastBars(bars: MarketBar[]): void {
    const from = times.length - 1;
    const changed = bars.slice(from);
    const candles = toCandles(changed);
    for (const { time } of candles.slice(1)) times.push(time);
    price.updateCandles(candles);
    for (const point of toVolumes(changed)) volume.update(point);
    const haveLinesOutgrownView = times.length - linesStart > 2 * (times.length - findLinesStart());
    if (haveLinesOutgrownView) return redrawIndicators(bars);
    for (const [indicator, lines] of shown) {
      indicator.compute(bars).forEach((values, index) => {
        for (const point of toPoints(values, from)) lines[index]!.update(point);
      });
    }
  }

  function showLastBars(count: number): void {
    if (times.length === 0) return;
    const end = times.length - 1;
    chart.timeScale().setVisibleLogicalRange({ from: end - count, to: end + count * RIGHT_MARGIN });
  }

  function showLiveWindow(duration: string): void {
    const since = (times.at(-1) ?? 0) - barSizeToSeconds(duration)!;
    showLastBars(Math.max(times.filter((time) => time > since).length, MIN_LIVE_BARS_IN_VIEW));
  }

  function applyTimeAxis({ mode, loadedInfo }: ChartInput): void {
    const barSize = loadedInfo?.barSize ?? '';
    chart.timeScale().applyOptions({
      timeVisible: (barSizeToSeconds(barSize) ?? 0) < DAY_SECONDS,
      secondsVisible: mode === 'realtime' || isSecondsBarSize(barSize),
    });
  }

  /** The first bars set the view; a live update keeps the user's. */
  function syncStudioSeries(input: ChartInput): void {
    const { bars, loadedInfo, liveDuration } = input;
    const before = drawn;
    drawn = input;
    const isFirstDraw = !before || before.bars.length === 0;

    if (isFirstDraw || input.mode !== before.mode) applyTimeAxis(input);
    hideIndicators(input.indicators);
    if (isFirstDraw) redrawStudioSeries(bars);
    else if (bars !== before.bars) {
      (continuesBars(before.bars, bars) ? updateLastBars : redrawStudioSeries)(bars);
    }
    showIndicators(input);

    if (loadedInfo?.mode === 'historical') {
      if (isFirstDraw) showLastBars(bars.length);
    } else if (isFirstDraw || liveDuration !== before.liveDuration) {
      showLiveWindow(liveDuration);
    }
  }

  function remove(): void {
    resizes.disconnect();
    chart.remove();
  }

  return { chart, syncStudioSeries, remove };
}
