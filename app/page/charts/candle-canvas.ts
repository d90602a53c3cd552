import type { MarketBar } from '../../shared/market-bars';
import { toEpochSeconds } from '../../shared/value-readers';
import {
  addLineSeries,
  addPriceSeries,
  addVolumeSeries,
  createMarketChart,
  createPriceLines,
  LineStyle,
  toCandles,
  toCloses,
  tokenColor,
  toVolumes,
  type AutoscaleInfoProvider,
  type Point,
} from '../foundation/charts';
import { isFigure } from '../foundation/format';
import { RunningVwap } from '../strategy-engine';

export interface LevelLine {
  /** A drawn line with the same id is updated in place. */
  id: string;
  price: number;
  color: string;
  title?: string;
  lineWidth?: 1 | 2;
  /** Defaults to large dashes. */
  lineStyle?: LineStyle;
}

interface CandleCanvasOptions {
  showsSeconds: boolean;
  showVwap: boolean;
  showVolume: boolean;
  onHover: (bar: MarketBar | null) => void;
}

/** Runs over all the bars, without a restart on a new day. */
function toVwapPoints(bars: MarketBar[]): Point[] {
  const vwap = new RunningVwap();
  const traded = bars.filter(({ date, volume }) => date && volume > 0);
  return toCloses(toCandles(traded.map((bar) => ({ ...bar, close: vwap.add(bar) }))));
}

/**
 * Levels farther from the bars than this share of the price are ignored, as they would flatten the
 * candles.
 */
const MAX_LEVEL_DISTANCE = 0.05;

/**
 * Widens the price scale to include levels near the bars. The library itself ignores price lines.
 */
function scaleToLevels(levels: LevelLine[]): AutoscaleInfoProvider {
  return (original) => {
    const info = original();
    if (!info?.priceRange) return info;
    const { minValue: low, maxValue: high } = info.priceRange;
    const near = levels
      .map(({ price }) => price)
      .filter(
        (price) =>
          price >= low * (1 - MAX_LEVEL_DISTANCE) && price <= high * (1 + MAX_LEVEL_DISTANCE),
      );
    return {
      ...info,
      priceRange: { minValue: Math.min(low, ...near), maxValue: Math.max(high, ...near) },
    };
  };
}

/** The drawing part of `LiveCandleChart`. The caller must remove it. */
export function createCandleCanvas(
  place: HTMLElement,
  { showsSeconds, showVwap, showVolume, onHover }: CandleCanvasOptions,
) {
  const chart = createMarketChart(place, {
    timeScale: { secondsVisible: showsSeconds },
    // The mouse wheel scrolls the page around the chart, not the chart.
    handleScroll: { mouseWheel: false },
    handleScale: { mouseWheel: false },
  });
  const price = addPriceSeries(chart, 'candle');
  const vwap = showVwap
    ? addLineSeries(chart, { color: tokenColor('warn'), title: 'VWAP', lastValueVisible: true })
    : null;
  const volume = showVolume ? addVolumeSeries(chart) : null;
  const levelLines = createPriceLines<string>(price.series);
  let barsByTime = new Map<number, MarketBar>();
  chart.subscribeCrosshairMove(({ time }) => onHover(barsByTime.get(time ?? 0) ?? null));

  return {
    setBars: (bars: MarketBar[]): void => {
      barsByTime = new Map(bars.map((bar) => [toEpochSeconds(bar.date), bar]));
      price.setCandles(toCandles(bars));
      vwap?.setData(toVwapPoints(bars));
      volume?.setData(toVolumes(bars));
      chart.timeScale().fitContent();
    },
    setLevels: (levels: LevelLine[]): void => {
      const wanted = levels.filter((level) => isFigure(level.price));
      price.series.applyOptions({ autoscaleInfoProvider: scaleToLevels(wanted) });
      const look = { title: '', lineWidth: 1, lineStyle: LineStyle.LargeDashed } as const;
      levelLines.set(new Map(wanted.map(({ id, ...level }) => [id, { ...look, ...level }])));
    },
    remove: (): void => {
      chart.remove();
      onHover(null);
    },
  };
}

export type CandleCanvas = ReturnType<typeof createCandleCanvas>;
