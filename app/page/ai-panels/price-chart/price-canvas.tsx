import { useEffect, useRef } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import {
  addPriceSeries,
  addVolumeSeries,
  createMarketChart,
  toCandles,
  toVolumes,
  type MarketChart,
  type PriceChartType,
} from '../../foundation/charts';

interface PriceCanvasProps {
  /** Oldest first, at least one. */
  bars: MarketBar[];
  type: PriceChartType;
  isIntraday: boolean;
  showsVolume: boolean;
  /** Whether the change beside the chart is a loss. */
  isFalling: boolean;
  onHover: (bar: MarketBar | null) => void;
}

function createPriceActionChart(place: HTMLElement, isIntraday: boolean): MarketChart {
  return createMarketChart(place, {
    timeScale: { timeVisible: isIntraday, rightOffset: 2 },
    // The mouse wheel scrolls the page around the card, not the chart.
    handleScroll: { mouseWheel: false },
    handleScale: { mouseWheel: false },
  });
}

function renderPriceActionSeries(
  chart: MarketChart,
  { bars, type, showsVolume, isFalling }: Omit<PriceCanvasProps, 'isIntraday' | 'onHover'>,
): void {
  addPriceSeries(chart, type, isFalling ? 'loss' : 'accent').setCandles(toCandles(bars));
  if (showsVolume) addVolumeSeries(chart).setData(toVolumes(bars));
  chart.timeScale().fitContent();
}

/** Draws the bars, fitted to the space that its parent gives it. */
export function PriceCanvas({
  bars,
  type,
  isIntraday,
  showsVolume,
  isFalling,
  onHover,
}: PriceCanvasProps) {
  const place = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const chart = createPriceActionChart(place.current!, isIntraday);
    renderPriceActionSeries(chart, { bars, type, showsVolume, isFalling });
    const barsByTime = new Map(bars.map((bar) => [toEpochSeconds(bar.date), bar]));
    chart.subscribeCrosshairMove(({ time }) => onHover(barsByTime.get(time ?? 0) ?? null));
    return () => {
      chart.remove();
      onHover(null);
    };
  }, [bars, type, isIntraday, showsVolume, isFalling, onHover]);

  return <div ref={place} className="size-full" />;
}
