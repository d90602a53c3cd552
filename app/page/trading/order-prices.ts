import { priceDecimals } from '../../shared/price-decimals';
import { formatFixed, formatSignedFixed, roundHalfAwayFromZero } from '../foundation/format';

export const roundOrderPrice = (price: number) =>
  roundHalfAwayFromZero(price, priceDecimals(price));

/** As it stands in a field: 1234.50. */
export const writeOrderPrice = (price: number) =>
  roundOrderPrice(price).toFixed(priceDecimals(price));

/** As it is read: $1,234.50. */
export const formatOrderPrice = (price: number) => `$${formatFixed(price, priceDecimals(price))}`;

/** How far a price has moved, in as many decimals as the price: +1.25. */
export const formatPriceMove = (move: number, price: number) =>
  formatSignedFixed(move, priceDecimals(price));
