import { clamp } from '../../../shared/clamp';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

const GAP = 2;

function doOverlap(first: Box, second: Box): boolean {
  return (
    first.x < second.x + second.width + GAP &&
    second.x < first.x + first.width + GAP &&
    first.y < second.y + second.height + GAP &&
    second.y < first.y + first.height + GAP
  );
}

/**
 * Returns a function that places labels one by one. It returns a label's own `y`, or the nearest
 * free one if it would overlap an earlier label or a covered box. In a full column, labels overlap.
 */
export function createLabelPlacer(height: number, covered: readonly Box[]): (box: Box) => number {
  const taken = [...covered];
  const isFree = (box: Box) =>
    box.y >= 0 && box.y + box.height <= height && !taken.some((other) => doOverlap(box, other));

  return (wanted) => {
    const y = clamp(wanted.y, 0, height - wanted.height);
    // The nearest free height is always just above or below another box.
    const heights = taken.flatMap((other) => [
      other.y + other.height + GAP,
      other.y - wanted.height - GAP,
    ]);
    const nearest = [y, ...heights.sort((a, b) => Math.abs(a - y) - Math.abs(b - y))].find(
      (candidate) => isFree({ ...wanted, y: candidate }),
    );
    const found = { ...wanted, y: nearest ?? y };
    taken.push(found);
    return found.y;
  };
}
