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
 * Finds a height for one label after the other, where it lies on none of those before: its own, else
 * the nearest free one below or above. In a full column it stays where it is. Boxes that are covered
 * from the beginning stay free of labels too.
 */
export function createFreePlaces(height: number, covered: readonly Box[]): (box: Box) => number {
  const taken = [...covered];
  const isFree = (box: Box) =>
    box.y >= 0 && box.y + box.height <= height && !taken.some((other) => doOverlap(box, other));

  return (wanted) => {
    const y = clamp(wanted.y, 0, height - wanted.height);
    // Just beside each of the others is the nearest that a label can get.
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
