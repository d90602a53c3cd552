import { roundHalfAwayFromZero } from '../../foundation/format';

/** Removes floating-point noise, which a model would read as precision. */
export const tidy = (figure: number | null): number | null =>
  figure === null ? null : Number(figure.toPrecision(10));

/** Rounds an amount of money or a percentage as the screen does. */
export const toCents = (figure: number | null): number | null =>
  figure === null ? null : roundHalfAwayFromZero(figure);
