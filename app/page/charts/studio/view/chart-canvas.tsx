import { useEffect, useRef } from 'react';
import { createStudioChart } from '../chart/studio-chart';
import type { StudioState } from '../types';

interface ChartCanvasProps {
  state: StudioState;
  /** Must be stable: a new function rebuilds the chart. */
  onHover: (index: number | null) => void;
}

export function ChartCanvas({ state, onHover }: ChartCanvasProps) {
  const { chartType, bars, loadedInfo, indicators, mode, liveDuration } = state;
  const place = useRef<HTMLDivElement>(null);
  const chart = useRef<ReturnType<typeof createStudioChart>>(null);

  // Each load creates a new chart: replacing the data of every series takes nearly twice as long.
  useEffect(() => {
    chart.current = createStudioChart(place.current!, chartType, onHover);
    return chart.current.remove;
  }, [chartType, loadedInfo, onHover]);

  useEffect(() => {
    chart.current?.syncStudioSeries({ bars, loadedInfo, indicators, mode, liveDuration });
  }, [chartType, bars, loadedInfo, indicators, mode, liveDuration]);

  return (
    <>
      {/* Even sizes: the library rounds odd ones, and then paints a new chart twice. */}
      <div ref={place} className="absolute inset-0 isolate size-[round(down,100%,2px)]" />
      {indicators.rsi && (
        <span className="pointer-events-none absolute bottom-36 left-3 text-xs font-medium text-violet">
          RSI 14
        </span>
      )}
    </>
  );
}
