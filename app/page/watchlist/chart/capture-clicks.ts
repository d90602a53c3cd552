import type { MarketChart } from '../../foundation/charts';

interface ClickOptions {
  /** The element that the chart was created in. */
  place: HTMLElement;
  chart: MarketChart;
  /** Otherwise clicks are left to the chart. */
  isDrawing: () => boolean;
  /** In pixels from the upper left corner of the price pane. */
  onPress: (at: { x: number; y: number }) => void;
}

/**
 * Captures clicks for drawing, since the chart drops quick second clicks and would scroll. Returns
 * the unsubscribe function.
 */
export function captureClicks({ place, chart, isDrawing, onPress }: ClickOptions): () => void {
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
  // Not on mousedown: a dialog opened by it would be closed by the click.
  const click = (event: MouseEvent) => {
    const at = isDrawing() ? locate(event) : null;
    if (at) onPress(at);
  };
  place.addEventListener('click', click, { signal });
  return () => listening.abort();
}
