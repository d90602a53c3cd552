import { useEffect, useRef } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import {
  addPriceSeries,
  addVolumeSeries,
  createMarketChart,
  toCandles,
  tokenColor,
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
  { bars, type, showsVolume }: Pick<PriceCanvasProps, 'bars' | 'type' | 'showsVolume'>,
): void {
  const price = addPriceSeries(chart, type);
  price.setCandles(toCandles(bars));
  if (type === 'line' && bars.at(-1)!.close < bars[0]!.open) {
    price.series.applyOptions({ color: tokenColor('loss') });
  }
  if (showsVolume) addVolumeSeries(chart).setData(toVolumes(bars));
  chart.timeScale().fitContent();
}

/** Draws the bars, fitted to the space that its parent gives it. */
export function PriceCanvas({ bars, type, isIntraday, showsVolume, onHover }: PriceCanvasProps) {
  const place = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const chart = createPriceActionChart(place.current!, isIntraday);
    renderPriceActionSeries(chart, { bars, type, showsVolume });
    const barsByTime = new Map(bars.map((bar) => [toEpochSeconds(bar.date), bar]));
    chart.subscribeCrosshairMove(({ time }) => onHover(barsByTime.get(time ?? 0) ?? null));
    return () => {
      chart.remove();
      onHover(null);
    };
  }, [bars, type, isIntraday, showsVolume, onHover]);

  return <div ref={place} className="size-full" />;
}
