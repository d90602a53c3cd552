import type { MarketChart } from '../../foundation/charts';

interface PressOptions {
  /** The element that the chart was created in. */
  place: HTMLElement;
  chart: MarketChart;
  /** Otherwise a press is the chart's. */
  isDrawing: () => boolean;
  /** In pixels from the upper left corner of the prices. */
  onPress: (at: { x: number; y: number }) => void;
}

/**
 * Presses that draw. The chart itself tells of no press that comes soon after another, and would
 * scroll along. Answers how to end that.
 */
export function takePresses({ place, chart, isDrawing, onPress }: PressOptions): () => void {
  function locate({ clientX, clientY }: MouseEvent): { x: number; y: number } | null {
    const { left, top } = place.getBoundingClientRect();
    const x = clientX - left - chart.priceScale('left').width();
    const y = clientY - top;
    const { width, height } = chart.paneSize();
    return x >= 0 && x < width && y >= 0 && y < height ? { x, y } : null;
  }

  const listening = new AbortController();
  const { signal } = listening;
  const hold = (event: MouseEvent) => {
    if (event.button === 0 && isDrawing() && locate(event)) event.stopPropagation();
  };
  place.addEventListener('mousedown', hold, { signal, capture: true });
  // Only now: what a press opens would be closed by its end.
  const press = (event: MouseEvent) => {
    const at = isDrawing() ? locate(event) : null;
    if (at) onPress(at);
  };
  place.addEventListener('click', press, { signal });
  return () => listening.abort();
}
