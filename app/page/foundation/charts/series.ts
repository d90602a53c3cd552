import {
  AreaSeries,
  CandlestickSeries,
  HistogramSeries,
  LineSeries,
  MismatchDirection,
  type AreaSeriesPartialOptions,
  type ISeriesApi,
  type LineSeriesPartialOptions,
  type SeriesDataItemTypeMap,
  type SeriesType,
} from 'lightweight-charts';
import { priceDecimals, tickOf } from '../../../shared/price-decimals';
import type { MarketChart } from './create-market-chart';
import { toCloses, type Candle } from './points';
import { tokenColor, type Token } from './token-color';

export type PriceChartType = 'candle' | 'mountain' | 'line';

export type ChartSeries<Type extends SeriesType = SeriesType> = ISeriesApi<Type, number>;

/**
 * Updates the last drawn point and appends newer ones, which keeps the user's view and costs under
 * a millisecond per tick. Returns false when that point is missing; the caller must then set all
 * data.
 */
export function updateFromLast<Type extends SeriesType>(
  series: ChartSeries<Type>,
  points: readonly (SeriesDataItemTypeMap<number>[Type] & { time: number })[],
): boolean {
  const last = series.dataByIndex(Number.MAX_SAFE_INTEGER, MismatchDirection.NearestLeft);
  const from = last ? points.findLastIndex(({ time }) => time === last.time) : -1;
  for (const point of from < 0 ? [] : points.slice(from)) series.update(point);
  return from >= 0;
}

export interface PriceSeries {
  /** For price lines, markers, and what the crosshair points at. */
  series: ChartSeries;
  setCandles: (candles: Candle[]) => void;
  /** For live data; see `updateFromLast`. */
  updateCandles: (candles: Candle[]) => boolean;
}

/** Options that only the price series has, not its overlays. */
const marksOfPrice = { lastValueVisible: true, crosshairMarkerVisible: true };

function showDecimals(series: ChartSeries, lastPrice = 1): void {
  const [precision, minMove] = [priceDecimals(lastPrice), tickOf(lastPrice)];
  series.applyOptions({ priceFormat: { type: 'price', precision, minMove } });
}

function takeCandles<Type extends 'Candlestick' | 'Area' | 'Line'>(
  series: ChartSeries<Type>,
  toPoints: (candles: Candle[]) => Parameters<typeof updateFromLast<Type>>[1],
): PriceSeries {
  return {
    series: series,
    setCandles(candles: Candle[]): void {
      series.setData([...toPoints(candles)]);
      showDecimals(series, candles.at(-1)?.close);
    },
    updateCandles: (candles: Candle[]) => updateFromLast(series, toPoints(candles)),
  };
}

/**
 * Adds a symbol's price series. It accepts candles for all three chart types. `tone` is the color of
 * a mountain or a line.
 */
export function addPriceSeries(
  chart: MarketChart,
  type: PriceChartType,
  tone: Token = 'accent',
): PriceSeries {
  if (type === 'mountain') return takeCandles(addAreaSeries(chart, tone), toCloses);
  if (type === 'line') {
    const color = tokenColor(tone);
    return takeCandles(addLineSeries(chart, { color, ...marksOfPrice }), toCloses);
  }
  const [up, down] = [tokenColor('gain'), tokenColor('loss')];
  const series = chart.addSeries(CandlestickSeries, {
    upColor: up,
    wickUpColor: up,
    downColor: down,
    wickDownColor: down,
    borderVisible: false,
  });
  return takeCandles(series, (candles) => candles);
}

/** Adds an overlay line, such as a moving average or a comparison. */
export function addLineSeries(
  chart: MarketChart,
  options: LineSeriesPartialOptions,
): ChartSeries<'Line'> {
  return chart.addSeries(LineSeries, {
    lineWidth: 2,
    priceLineVisible: false,
    lastValueVisible: false,
    crosshairMarkerVisible: false,
    ...options,
  });
}

/** Adds a line with a gradient fill below it. */
export function addAreaSeries(
  chart: MarketChart,
  color: Token,
  options: AreaSeriesPartialOptions = {},
): ChartSeries<'Area'> {
  return chart.addSeries(AreaSeries, {
    lineWidth: 2,
    lineColor: tokenColor(color),
    topColor: tokenColor(color, 0.35),
    bottomColor: tokenColor(color, 0.02),
    priceLineVisible: false,
    ...options,
  });
}

/** Bars in the lowest fifth of the chart, on a scale of their own. */
export function addVolumeSeries(chart: MarketChart): ChartSeries<'Histogram'> {
  const series = chart.addSeries(HistogramSeries, {
    priceScaleId: 'volume',
    priceFormat: { type: 'volume' },
    priceLineVisible: false,
    lastValueVisible: false,
  });
  series.priceScale().applyOptions({ scaleMargins: { top: 0.8, bottom: 0 } });
  return series;
}
