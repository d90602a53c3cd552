import { formatFixed, formatSignedFixed, roundTo } from '../foundation/format';

/** Markets trade in whole cents from a dollar on, in hundredths of a cent below. */
const decimalsOf = (price: number) => (price !== 0 && Math.abs(price) < 1 ? 4 : 2);

export const roundOrderPrice = (price: number) => roundTo(price, decimalsOf(price));

/** As it stands in a field: 1234.50. */
export const writeOrderPrice = (price: number) => roundOrderPrice(price).toFixed(decimalsOf(price));

/** As it is read: $1,234.50. */
export const formatOrderPrice = (price: number) => `$${formatFixed(price, decimalsOf(price))}`;

/** How far a price has moved, in as many decimals as the price: +1.25. */
export const formatPriceMove = (move: number, price: number) =>
  formatSignedFixed(move, decimalsOf(price));
