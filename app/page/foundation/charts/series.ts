import {
  AreaSeries,
  CandlestickSeries,
  HistogramSeries,
  LineSeries,
  MismatchDirection,
  type ISeriesApi,
  type LineSeriesPartialOptions,
  type SeriesDataItemTypeMap,
  type SeriesType,
} from 'lightweight-charts';
import type { MarketChart } from './create-market-chart';
import { toCloses, type Candle } from './points';
import { tokenColor } from './token-color';

export type PriceChartType = 'candle' | 'mountain' | 'line';

export type ChartSeries<Type extends SeriesType = SeriesType> = ISeriesApi<Type, number>;

/**
 * Draws live data: the last point drawn so far and whatever follows it, so that the user's view
 * stays and a tick costs less than a millisecond. Answers false when that point is gone or there is
 * none yet: then everything has to be set anew.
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

/** The price of a symbol, which takes candles in each of its three forms. */
export function addPriceSeries(chart: MarketChart, type: PriceChartType) {
  if (type === 'candle') {
    const [up, down] = [tokenColor('gain'), tokenColor('loss')];
    const series = chart.addSeries(CandlestickSeries, {
      ...{ upColor: up, wickUpColor: up, downColor: down, wickDownColor: down },
      borderVisible: false,
    });
    return {
      series: series as ChartSeries,
      setCandles: (candles: Candle[]) => series.setData(candles),
      updateCandles: (candles: Candle[]) => updateFromLast(series, candles),
    };
  }
  const series: ChartSeries<'Area' | 'Line'> =
    type === 'mountain'
      ? chart.addSeries(AreaSeries, {
          ...{ lineColor: tokenColor('accent'), lineWidth: 2, priceLineVisible: false },
          ...{ topColor: tokenColor('accent', 0.35), bottomColor: tokenColor('accent', 0.02) },
        })
      : chart.addSeries(LineSeries, {
          ...{ color: tokenColor('accent'), lineWidth: 2, priceLineVisible: false },
        });
  return {
    series: series as ChartSeries,
    setCandles: (candles: Candle[]) => series.setData(toCloses(candles)),
    updateCandles: (candles: Candle[]) => updateFromLast(series, toCloses(candles)),
  };
}

/** A line that accompanies the price: an average, a comparison. */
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
