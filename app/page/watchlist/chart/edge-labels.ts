import {
  drawOnChart,
  tokenColor,
  type ChartSeries,
  type IPriceLine,
} from '../../foundation/charts';
import { createLabelPlacer, type Box } from './label-placer';

const HEIGHT = 17;
const PADDING = 5;

/**
 * Labels the lines beyond the visible prices, at the edge behind which they lie. Returns a function
 * that returns the height of a line's label, or null if the line is visible.
 */
export function labelAtEdges(
  series: ChartSeries,
  getLines: () => Iterable<IPriceLine>,
  getCovered: () => Box[],
): (line: IPriceLine) => number | null {
  const heights = new Map<IPriceLine, number>();
  drawOnChart(series, ({ context, width, height }) => {
    heights.clear();
    const placeLabel = createLabelPlacer(height, getCovered());
    context.save();
    context.font = `11px ${getComputedStyle(context.canvas).fontFamily}`;
    context.textBaseline = 'middle';
    const yOf = (line: IPriceLine) => series.priceToCoordinate(line.options().price) ?? height / 2;
    const distanceOf = (line: IPriceLine) => Math.abs(yOf(line) - height / 2);
    // The farthest line is labelled nearest to the edge.
    for (const line of [...getLines()].sort((a, b) => distanceOf(b) - distanceOf(a))) {
      const { price, title, color } = line.options();
      const y = yOf(line);
      if (y >= 0 && y <= height) continue;
      const text = `${title}  ${series.priceFormatter().format(price)} ${y < 0 ? '↑' : '↓'}`;
      const boxWidth = context.measureText(text).width + 2 * PADDING;
      const x = width - boxWidth;
      const top = placeLabel({ x, y, width: boxWidth, height: HEIGHT });
      heights.set(line, top + HEIGHT / 2);
      context.fillStyle = color;
      context.fillRect(x, top, boxWidth, HEIGHT);
      context.fillStyle = tokenColor('ink');
      context.fillText(text, x + PADDING, top + HEIGHT / 2 + 1);
    }
    context.restore();
  });
  return (line) => heights.get(line) ?? null;
}
