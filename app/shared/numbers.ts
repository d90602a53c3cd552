import { toAmountOrNull } from './value-readers';

/** A double holds 15 significant decimal digits; any further ones are floating-point error. */
export const removeFloatError = (value: number) => Number(value.toPrecision(15));

/** Rounds halves up, also 1.005. */
export function round(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding 0 turns -0 into 0.
  return Math.round(removeFloatError(value * scale)) / scale + 0;
}

/** A number, or a text that reads as one, above 0. */
export function positiveOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const number = toAmountOrNull(value);
  return number !== null && number > 0 ? number : fallback;
}
