/*
 * Paints annotations first, then trendlines and notes in list order, and at last the start of an
 * unfinished trendline. Positions are computed from times and prices in each pass, and what has no
 * position is left out. Annotation labels and notes share one label placer per pass, so what is
 * painted earlier gets its wanted height first. The helpers set the styles they need on the shared
 * context, and the whole pass runs between save and restore.
 */
import { tokenColor, type ChartCanvas } from '../../foundation/charts';
import { formatFixed } from '../../foundation/format';
import type { AiChartAnnotation } from '../types';
import { MAX_NOTE, type ChartDrawing, type ChartPoint } from './drawings';
import { createLabelPlacer, type Box } from './label-placer';

export interface Drawn {
  drawings: readonly ChartDrawing[];
  /** The start of a trendline that has no end yet. */
  trendlineStart: ChartPoint | null;
  annotations: readonly AiChartAnnotation[];
}

/** Converts times and prices to pixels on the canvas; null if they have no position. */
export interface Places {
  toX: (time: number) => number | null;
  toY: (price: number) => number | null;
  /** The boxes covered by overlays, where no label can be read. */
  getCovered: () => Box[];
}

const LABEL_HEIGHT = 13;
const NOTE_HEIGHT = 22;
const NOTE_PADDING = 9;

/** Resolves a CSS variable of the page, such as `var(--color-gain)`, since a canvas can't. */
function resolveColor(color: string): string {
  // Other colors don't match the pattern, leave `token` undefined and are returned unchanged.
  const [, token] = /^var\((--[\w-]+)\)$/.exec(color) ?? [];
  return token ? getComputedStyle(document.documentElement).getPropertyValue(token).trim() : color;
}

/** A line of one pixel is sharp only at the middle of a pixel. */
const sharp = (pixels: number) => Math.round(pixels) + 0.5;

function shorten(text: string): string {
  // The dots count toward the limit: with 34 allowed, a text of 40 characters keeps its first 31.
  return text.length > MAX_NOTE ? `${text.slice(0, MAX_NOTE - 3).trim()}...` : text;
}

/**
 * Paints the user's trendlines and notes, and the annotations of analyses. The user's price levels
 * are lines of the series.
 */
export function paintDrawings(
  { context, width, height }: ChartCanvas,
  { drawings, trendlineStart, annotations }: Drawn,
  { toX, toY, getCovered }: Places,
): void {
  // Returns before the overlays and the font are measured, which would be wasted on an empty
  // chart.
  if (drawings.length === 0 && annotations.length === 0 && !trendlineStart) return;
  const placeLabel = createLabelPlacer(height, getCovered());
  const { fontFamily } = getComputedStyle(context.canvas);
  const locate = ({ time, price }: ChartPoint) => {
    const [x, y] = [toX(time), toY(price)];
    return x === null || y === null ? null : { x, y };
  };

  function line(from: { x: number; y: number }, to: { x: number; y: number }): void {
    context.beginPath();
    context.moveTo(from.x, from.y);
    context.lineTo(to.x, to.y);
    context.stroke();
  }

  function dot({ x, y }: { x: number; y: number }, radius: number): void {
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fill();
  }

  /** Draws a line across the whole chart. */
  function level(y: number, dash: number[]): void {
    context.setLineDash(dash);
    line({ x: 0, y: sharp(y) }, { x: width, y: sharp(y) });
    // The dash pattern stays on the context, so without this reset trendlines and note borders
    // would be dashed too.
    context.setLineDash([]);
  }

  function annotationLabel(text: string, y: number): void {
    context.font = `600 10px ${fontFamily}`;
    const box = { x: 8, width: context.measureText(text).width, height: LABEL_HEIGHT };
    // The label is wanted just above its line: for a line at 100 it spans 86 to 99.
    const top = placeLabel({ ...box, y: y - LABEL_HEIGHT - 1 });
    // An outline in the background color keeps the label readable on candles.
    context.lineWidth = 3;
    context.strokeStyle = tokenColor('card');
    // The outline must come before the fill, or it would cover the letters.
    context.strokeText(text, box.x, top + LABEL_HEIGHT / 2);
    context.fillText(text, box.x, top + LABEL_HEIGHT / 2);
  }

  function paintAnnotation(annotation: AiChartAnnotation): void {
    const color = resolveColor(annotation.color);
    // Trimming removes the space that an empty label leaves at the end.
    const name = ['AI ·', annotation.label].join(' ').trim();
    context.fillStyle = context.strokeStyle = color;
    context.lineWidth = 1;
    if (annotation.kind === 'horizontal') {
      const y = toY(annotation.price);
      if (y === null) return;
      level(y, [6, 3]);
      annotationLabel(`${name} ${formatFixed(annotation.price)}`, y);
      return;
    }
    const [top, bottom] = [toY(annotation.priceHigh), toY(annotation.priceLow)];
    if (top === null || bottom === null) return;
    context.globalAlpha = 0.1;
    // Prices grow upward but pixels downward, so the high price gives the top. A zone thinner than
    // 2 pixels is still filled 2 high.
    context.fillRect(0, top, width, Math.max(2, bottom - top));
    // Without this the borders and all that follows would be almost transparent.
    context.globalAlpha = 1;
    level(top, [3, 3]);
    level(bottom, [3, 3]);
    const range = `${formatFixed(annotation.priceLow)} – ${formatFixed(annotation.priceHigh)}`;
    annotationLabel(`${name} ${range}`, bottom);
  }

  function paintTrendline(start: ChartPoint, end: ChartPoint): void {
    const [from, to] = [locate(start), locate(end)];
    if (!from || !to) return;
    context.fillStyle = context.strokeStyle = tokenColor('warn');
    context.lineWidth = 1.8;
    line(from, to);
    dot(from, 3);
    dot(to, 3);
  }

  function paintNote(point: ChartPoint, fullText: string): void {
    const place = locate(point);
    if (!place) return;
    const text = shorten(fullText);
    context.font = `10px ${fontFamily}`;
    const boxWidth = context.measureText(text).width + 2 * NOTE_PADDING;
    // Starts 8 pixels right of the point but keeps 4 from the edges. In a width of 400, a box of
    // 100 for a point at 350 moves from 358 to 296. If the box is wider than the chart, the left
    // edge wins.
    const x = Math.max(4, Math.min(width - boxWidth - 4, place.x + 8));
    // For a point at 100 the box is wanted from 72 to 94, which leaves 6 pixels between them.
    const y = placeLabel({ x, y: place.y - 28, width: boxWidth, height: NOTE_HEIGHT });

    context.fillStyle = context.strokeStyle = tokenColor('violet');
    context.lineWidth = 1;
    // Painted before the box, whose fill hides the part of the line that runs beneath it when the
    // box was pushed left.
    line(place, { x, y: y + NOTE_HEIGHT / 2 });
    dot(place, 3.5);
    context.fillStyle = tokenColor('float');
    context.beginPath();
    context.roundRect(sharp(x), sharp(y), boxWidth, NOTE_HEIGHT, 6);
    context.fill();
    context.stroke();
    context.fillStyle = tokenColor('ink');
    context.fillText(text, x + NOTE_PADDING, y + NOTE_HEIGHT / 2 + 1);
  }

  context.save();
  context.textBaseline = 'middle';
  annotations.forEach(paintAnnotation);
  // Horizontal drawings match neither case and are skipped here.
  for (const drawing of drawings) {
    if (drawing.kind === 'trendline') paintTrendline(drawing.start, drawing.end);
    if (drawing.kind === 'note') paintNote(drawing.point, drawing.text);
  }
  const start = trendlineStart && locate(trendlineStart);
  if (start) {
    context.fillStyle = tokenColor('warn', 0.25);
    dot(start, 8);
    context.fillStyle = tokenColor('warn');
    dot(start, 4);
  }
  context.restore();
}
