/** The largest that the smaller number of a split's ratio can be, as in 21:20. */
const MAX_SMALLER = 20;

/**
 * Returns the split that multiplies shares by about this factor, such as 1.5 for 3:2, and 1 if none
 * does. Average costs are rounded, and shares that came for nothing change them by any other factor.
 */
export function toSplitRatio(factor: number): number {
  if (factor < 1) return 1 / toSplitRatio(1 / factor);
  for (let old = 1; old <= MAX_SMALLER; old += 1) {
    const ratio = Math.round(factor * old) / old;
    if (Math.abs(ratio / factor - 1) < 1e-3) return ratio;
  }
  return 1;
}
