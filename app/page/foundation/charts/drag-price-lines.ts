import type { IPriceLine } from 'lightweight-charts';
import type { ChartSeries } from './series';

/** How close, in pixels, a press must be to grab a line. */
const REACH = 10;

interface PriceLineDragging {
  /** The element that the chart was created in. */
  place: HTMLElement;
  series: ChartSeries;
  /** Returns the lines that are currently draggable. */
  getLines: () => Iterable<IPriceLine>;
  /** Called after the line has moved to the new price; the caller updates its title. */
  onMove: (line: IPriceLine, price: number) => void;
  /**
   * Called with the line back at its old price, since the order hasn't changed yet. There is no
   * price if the drag was cancelled by Escape or by leaving the window.
   */
  onEnd: (line: IPriceLine, price: number | null) => void;
}

/** Lets the user drag price lines up and down. Returns the cleanup function. */
export function dragPriceLines(dragging: PriceLineDragging): () => void {
  const { place, series, getLines, onMove, onEnd } = dragging;
  let dragged: { line: IPriceLine; from: number; to: number } | null = null;

  const heightOf = (event: MouseEvent) => event.clientY - place.getBoundingClientRect().top;

  function findLine(event: MouseEvent): IPriceLine | null {
    const y = heightOf(event);
    let nearest: IPriceLine | null = null;
    let distance = REACH;
    for (const line of getLines()) {
      const lineY = series.priceToCoordinate(line.options().price);
      if (lineY === null || Math.abs(lineY - y) >= distance) continue;
      distance = Math.abs(lineY - y);
      nearest = line;
    }
    return nearest;
  }

  function press(event: MouseEvent): void {
    const line = event.button === 0 ? findLine(event) : null;
    if (!line) return;
    const { price } = line.options();
    dragged = { line, from: price, to: price };
    place.style.cursor = 'grabbing';
    // Otherwise the chart would scroll along.
    event.stopPropagation();
    event.preventDefault();
  }

  function move(event: MouseEvent): void {
    if (!dragged) {
      const isOver = event.target instanceof Node && place.contains(event.target);
      place.style.cursor = isOver && findLine(event) ? 'ns-resize' : '';
      return;
    }
    const price = series.coordinateToPrice(heightOf(event));
    if (price === null) return;
    dragged.to = price;
    dragged.line.applyOptions({ price });
    onMove(dragged.line, price);
  }

  function end(isDropped: boolean): void {
    if (!dragged) return;
    const { line, from, to } = dragged;
    dragged = null;
    place.style.cursor = '';
    line.applyOptions({ price: from });
    onEnd(line, isDropped ? to : null);
  }

  const listening = new AbortController();
  const { signal } = listening;
  // Captured before the chart handles the event.
  place.addEventListener('mousedown', press, { signal, capture: true });
  window.addEventListener('mousemove', move, { signal });
  window.addEventListener('mouseup', () => end(true), { signal });
  window.addEventListener('blur', () => end(false), { signal });
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && end(false), { signal });
  return () => {
    listening.abort();
    end(false);
  };
}
