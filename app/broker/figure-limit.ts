/** Far beyond any real amount, yet sums and products of such figures never overflow to Infinity. */
const MAX_FIGURE = 1e100;

/** Whether one of these quantities, prices or amounts could leave an account without a finite value. */
export function hasOversizedFigure(...figures: (number | null)[]): boolean {
  return figures.some((figure) => figure !== null && Math.abs(figure) > MAX_FIGURE);
}
