/** What multiplies shares by less is a stock dividend. */
const MIN_SPLIT = 1.24;

/**
 * Returns the split that multiplies shares by about this factor, such as 1.5 for 3:2, and 1 if none
 * does. Splits multiply by whole numbers, halves, thirds or quarters, and stock dividends by twentieths (21:20).
 * Average costs are rounded, and shares that came for nothing change them by any other factor.
 */
export function toSplitRatio(factor: number): number {
  if (factor < 1) return 1 / toSplitRatio(1 / factor);
  const parts = factor < MIN_SPLIT ? [20] : [1, 2, 3, 4];
  const ratios = parts.map((count) => Math.round(factor * count) / count);
  return ratios.find((ratio) => Math.abs(ratio / factor - 1) < 1e-3) ?? 1;
}

/** Of quantities with decimals. */
const ROUNDING = 1e-6;

interface Holding {
  /** Negative is short. */
  quantity: number;
  averageCost: number | null;
}

/**
 * Returns by how much a split has multiplied a position's shares, and 1 without one. It adds nothing to
 * their cost, while a purchase brings more shares than a split that would change the average as much.
 */
export function findPositionSplit(before: Holding, after: Holding): number {
  if (!before.averageCost || !after.averageCost) return 1;
  const factor = toSplitRatio(before.averageCost / after.averageCost);
  // A part of a share is paid out in cash, or rounded up where shares are put together.
  const paidOut = (before.quantity * factor - after.quantity) * Math.sign(before.quantity);
  const roundedUp = Math.abs(after.quantity) < Math.abs(before.quantity) ? 1 : ROUNDING;
  const isSplit = paidOut > -roundedUp && paidOut < 1 && after.quantity !== before.quantity;
  return isSplit ? factor : 1;
}

/** How far the price itself may have moved. */
const MAX_MOVE = 0.1;

/** Returns 2 if a split between two prices has put two shares in place of each, and 1 without one. */
export function findPriceSplit(before: number | null, after: number | null): number {
  if (!before || !after) return 1;
  const ratio = before / after;
  const factor = ratio > 1 ? Math.round(ratio) : 1 / Math.round(1 / ratio);
  return Math.abs(ratio / factor - 1) < MAX_MOVE ? factor : 1;
}
