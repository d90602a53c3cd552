/** Splits and stock dividends multiply shares by whole numbers, thirds (4:3) or twentieths (21:20). */
const PARTS = [1, 3, 20];

/**
 * Returns the split that multiplies shares by about this factor, such as 1.5 for 3:2, and 1 if none
 * does. Average costs are rounded, and shares that came for nothing change them by any other factor.
 */
export function toSplitRatio(factor: number): number {
  if (factor < 1) return 1 / toSplitRatio(1 / factor);
  const ratios = PARTS.map((parts) => Math.round(factor * parts) / parts);
  return ratios.find((ratio) => Math.abs(ratio / factor - 1) < 1e-3) ?? 1;
}

interface Holding {
  /** Negative is short. */
  quantity: number;
  averageCost: number | null;
}

/**
 * Returns by how much a split has multiplied a position's shares, and 1 without one. No trade changes
 * quantity and average cost like that.
 */
export function findPositionSplit(before: Holding, after: Holding): number {
  if (!before.averageCost || !after.averageCost) return 1;
  const factor = toSplitRatio(before.averageCost / after.averageCost);
  const difference = Math.abs(before.quantity * factor - after.quantity);
  // A part of a share is paid out in cash.
  return difference < Math.min(1, Math.abs(before.quantity - after.quantity)) ? factor : 1;
}

/** How far the price itself may have moved. */
const MAX_MOVE = 0.1;

/** Returns 2 if a split between two prices has put two shares in place of each, and 1 without one. */
export function findSplit(before: number | null, after: number | null): number {
  if (!before || !after) return 1;
  const ratio = before / after;
  const factor = ratio > 1 ? Math.round(ratio) : 1 / Math.round(1 / ratio);
  return Math.abs(ratio / factor - 1) < MAX_MOVE ? factor : 1;
}
