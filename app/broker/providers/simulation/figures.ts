/**
 * Money, prices and quantities as the account keeps and tells them: plain decimals, without the
 * traces that binary fractions leave. Halves round upward.
 */

/** Doubles hold 15 decimal digits; what stands behind them is a trace of the calculation. */
export function withoutTrace(value: number): number {
  return Number(value.toPrecision(15));
}

function roundHalfUp(unitsPerOne: number, value: number): number {
  // Adding 0 makes a negative zero an ordinary one.
  return Math.round(withoutTrace(value * unitsPerOne)) / unitsPerOne + 0;
}

/** To whole cents. */
export const roundMoney = (value: number): number => roundHalfUp(100, value);

/** To hundredths of a cent, like all prices and percentages. */
export const roundPrice = (value: number): number => roundHalfUp(10_000, value);

/** To billionths: coins are traded in a hundred millionths. */
export const roundQuantity = (value: number): number => roundHalfUp(1e9, value);

/** The lowest price that doesn't round to 0. */
export const LOWEST_PRICE = 0.0001;
