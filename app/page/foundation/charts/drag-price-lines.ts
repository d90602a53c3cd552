import type { IPriceLine } from 'lightweight-charts';
import type { ChartSeries } from './series';

/** How close, in pixels, a press must be to grab a line. */
const REACH = 10;
/** How far, in pixels, a line must be dragged: a click may slip. */
const MIN_DRAG = 3;

interface PriceLineDragging {
  /** The element that the chart was created in. */
  place: HTMLElement;
  series: ChartSeries;
  /** Returns the lines that are currently draggable. */
  getLines: () => Iterable<IPriceLine>;
  /** The height at which a line can be grabbed, if it isn't that of its price. */
  getHeight?: (line: IPriceLine) => number | null;
  /** Called after the line has moved to the new price; the caller updates its title. */
  onMove: (line: IPriceLine, price: number) => void;
  /**
   * Called with the line back at its old price, since the order hasn't changed yet. There is no
   * price if the drag ended where it began, or was cancelled by Escape or by leaving the window.
   */
  onEnd: (line: IPriceLine, price: number | null) => void;
}

/** Lets the user drag price lines up and down. Returns the cleanup function. */
export function dragPriceLines(dragging: PriceLineDragging): () => void {
  const { place, series, getLines, getHeight, onMove, onEnd } = dragging;
  let dragged: { line: IPriceLine; from: number; start: number; to: number | null } | null = null;

  const heightOf = (event: MouseEvent) => event.clientY - place.getBoundingClientRect().top;

  function findLine(event: MouseEvent): IPriceLine | null {
    const y = heightOf(event);
    let nearest: IPriceLine | null = null;
    let distance = REACH;
    for (const line of getLines()) {
      const lineY = getHeight?.(line) ?? series.priceToCoordinate(line.options().price);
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
    dragged = { line, from: price, start: heightOf(event), to: null };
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
    const height = heightOf(event);
    const price = series.coordinateToPrice(height);
    if (price === null) return;
    dragged.to = Math.abs(height - dragged.start) < MIN_DRAG ? null : price;
    const shown = dragged.to ?? dragged.from;
    dragged.line.applyOptions({ price: shown });
    onMove(dragged.line, shown);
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
