import { isFigure, type Figure } from '../../../foundation/format';

/** In percentage points. Smaller moves leave a text true. */
const MIN_TURN = 0.5;

/** Whether a change, in percent, has reversed or lost half of itself since. */
export function hasTurned(before: Figure, now: Figure): boolean {
  if (!isFigure(before) || !isFigure(now)) return false;
  const lost = (before - now) * Math.sign(before || -now);
  return lost >= Math.max(MIN_TURN, Math.abs(before) / 2);
}
