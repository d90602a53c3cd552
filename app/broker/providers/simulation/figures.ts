/**
 * Rounds money, prices and quantities to plain decimals without floating-point error. Halves round
 * up.
 */

/** A double holds 15 significant decimal digits; any further ones are floating-point error. */
export function removeFloatError(value: number): number {
  return Number(value.toPrecision(15));
}

function roundHalfUp(unitsPerOne: number, value: number): number {
  // Adding 0 turns -0 into 0.
  return Math.round(removeFloatError(value * unitsPerOne)) / unitsPerOne + 0;
}

/** Rounds to cents. */
export const roundMoney = (value: number): number => roundHalfUp(100, value);

/** Rounds to hundredths of a cent. Percentages use it too. */
export const roundPrice = (value: number): number => roundHalfUp(10_000, value);

/** Rounds to billionths, since coins trade in fractions of a hundred millionth. */
export const roundQuantity = (value: number): number => roundHalfUp(1e9, value);

/** The lowest price that `roundPrice` doesn't round to 0. */
export const LOWEST_PRICE = 0.0001;
