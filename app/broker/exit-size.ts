import { InvalidInputError } from '../shared/errors';

/** Refuses a larger exit than what it protects: it would open a position on the other side. */
export function assertExitFits(quantity: number, covered: number, symbol: string): void {
  if (quantity <= covered) return;
  throw new InvalidInputError(`The exit can be for ${covered} ${symbol} at most.`);
}
