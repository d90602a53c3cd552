/*
 * Checks the indicator calculations against small hand-worked series, then drives a real chart in
 * the browser. `openLiveChart` mounts a live one-minute chart with the RSI on, and its `sync`
 * merges a change into the last input and waits for the paint. The chart tests then read the
 * points and the view back from the library.
 */
import '../../../styles.css';
import { expect, it, onTestFinished } from 'vitest';
import { barsOf } from '../fixtures/open-studio';
import { timeOf } from '../state/valid-bars';
import { defaultChartIndicators } from './indicator-definitions';
import {
  buildSessionVwapSeries,
  computeBollingerBands,
  computeEma,
  computeRsi,
  computeSma,
} from './indicators';
import { createStudioChart, type ChartInput } from './studio-chart';

it('computes moving averages, RSI, Bollinger bands and a VWAP that restarts each day', () => {
  const bars = barsOf([2, 4, 12, 4]);
  expect(computeSma(bars, 2)).toEqual([NaN, 3, 8, 8]);
  // The first value is the mean of 2, 4 and 12, which is 6; the next weighs the new close by half:
  // (6 + 4) / 2 = 5.
  expect(computeEma(bars, 3)).toEqual([NaN, NaN, 6, 5]);
  // The changes are +3, -1 and -3. Average gain 1.5 against loss 0.5 gives 75; smoothing then
  // gives 0.75 against 1.75, so 30.
  expect(computeRsi(barsOf([10, 13, 12, 9]), 2)).toEqual([NaN, NaN, 75, 30]);
  expect(computeBollingerBands(bars, 2, 2)).toEqual([
    [NaN, 5, 16, 16],
    [NaN, 1, 0, 0],
  ]);
  // In Eastern Time the bars start at 23:58, so the third opens a new day and its 7 carries
  // nothing over from the first two.
  const overMidnight = barsOf([2, 5, 8, 8], '2025-03-04T04:58:00Z');
  overMidnight[3]!.volume = 0;
  expect(buildSessionVwapSeries(overMidnight)).toEqual([2, 3, 7, NaN]);
});

/**
 * The first callback still runs before its frame is painted, so a second frame is awaited.
 */
const painted = () =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

const today = { startDate: '2025-03-04', endDate: '2025-03-04' };

async function openLiveChart(bars: ChartInput['bars']) {
  const place = document.body.appendChild(document.createElement('div'));
  place.style.cssText = 'width: 800px; height: 500px';
  const { chart, syncStudioSeries, remove } = createStudioChart(place, 'line', () => {});
  onTestFinished(() => {
    remove();
    place.remove();
  });
  let input: ChartInput = {
    bars,
    loadedInfo: { symbol: 'SOXL', mode: 'live', barSize: '1 min', range: today, lastPriceAt: null },
    indicators: { ...defaultChartIndicators, rsi: true },
    mode: 'realtime',
    liveDuration: '60 M',
  };
  async function sync(change: Partial<ChartInput>) {
    input = { ...input, ...change };
    syncStudioSeries(input);
    await painted();
  }
  const pointsOf = (pane: number) => chart.panes()[pane]!.getSeries()[0]!.data();
  const view = () => chart.timeScale().getVisibleLogicalRange()!;

  await painted();
  await sync({});
  return { chart, sync, pointsOf, view };
}

/**
 * Closes that only rise have no losses, so the RSI is 100 throughout.
 */
const risingBars = (length: number) => barsOf(Array.from({ length }, (_, index) => 100 + index));

it('applies live updates without moving the view', async () => {
  const bars = risingBars(101);
  const { chart, sync, pointsOf, view } = await openLiveChart(bars.slice(0, -1));
  // The last index is 99, and 60 minutes hold 60 bars.
  expect(view().from).toBeCloseTo(99 - 60);
  // An RSI of 14 needs 14 changes, so its first point is at bar 14.
  expect(pointsOf(1)[0]).toMatchObject({ time: timeOf(bars[14]!), value: 100 });
  await sync({ liveDuration: '15 M' });
  // Fifteen bars are fewer than the minimum of 30 in view.
  expect(view().from).toBeCloseTo(99 - 30);

  chart.timeScale().setVisibleLogicalRange({ from: 10, to: 50 });
  await painted();
  await sync({ bars });
  expect(pointsOf(1).at(-1)).toMatchObject({ time: timeOf(bars[100]!) });
  // Bar 20 lies before the last drawn bar, so only a full redraw can show its new close.
  await sync({ bars: bars.with(20, { ...bars[20]!, close: 7 }) });
  expect(pointsOf(0)[20]).toMatchObject({ value: 7 });
  expect(view().from).toBeCloseTo(10);

  await sync({ indicators: defaultChartIndicators });
  expect(chart.panes()).toHaveLength(1);
});

it('limits live indicator lines to recent bars, but covers the whole view', async () => {
  const bars = risingBars(5002);
  const { chart, sync, pointsOf } = await openLiveChart(bars.slice(0, -2));
  expect(pointsOf(1).length).toBeLessThan(2000);

  // Twice the distance from bar 100 to the end exceeds the 5000 bars, so the line must start at
  // the first bar again.
  chart.timeScale().setVisibleLogicalRange({ from: 100, to: 200 });
  await painted();
  await sync({ bars: bars.slice(0, -1) });
  expect(pointsOf(1)[0]).toMatchObject({ time: timeOf(bars[14]!) });

  chart.timeScale().setVisibleLogicalRange({ from: 4900, to: 5000 });
  await painted();
  // Back near the end, 1000 bars suffice; the line spans over twice that, so this update shortens
  // it.
  await sync({ bars });
  expect(pointsOf(1).length).toBeLessThan(2000);
  expect(pointsOf(1).at(-1)).toMatchObject({ time: timeOf(bars[5001]!), value: 100 });
});
