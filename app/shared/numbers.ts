import { toAmountOrNull } from './value-readers';

/** Rounds halves up. The epsilon absorbs floating-point error, as in 1.005. */
export function round(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding 0 turns -0 into 0.
  return Math.round((value + Number.EPSILON) * scale) / scale + 0;
}

/** A number, or a text that reads as one, above 0. */
export function positiveOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const number = toAmountOrNull(value);
  return number !== null && number > 0 ? number : fallback;
}
