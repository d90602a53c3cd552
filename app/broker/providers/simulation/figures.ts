import { round } from '../../../shared/numbers';

/** Rounds to cents. */
export const roundMoney = (value: number): number => round(value, 2);

/** Rounds to hundredths of a cent. Percentages use it too. */
export const roundPrice = (value: number): number => round(value, 4);

/** Rounds to billionths, since coins trade in fractions of a hundred millionth. */
export const roundQuantity = (value: number): number => round(value, 9);

/** The lowest price that `roundPrice` doesn't round to 0. */
export const LOWEST_PRICE = 0.0001;
