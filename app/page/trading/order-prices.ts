import { priceDecimals } from '../../shared/price-decimals';
import {
  currencySign,
  formatFixed,
  formatSignedFixed,
  roundHalfAwayFromZero,
} from '../foundation/format';

export const roundOrderPrice = (price: number) =>
  roundHalfAwayFromZero(price, priceDecimals(price));

/** Formats a price for an input field: 1234.50. */
export const writeOrderPrice = (price: number) =>
  roundOrderPrice(price).toFixed(priceDecimals(price));

/** Formats a price for display: $1,234.50. */
export const formatOrderPrice = (price: number, currency: string | null = null) =>
  currencySign(currency) + formatFixed(price, priceDecimals(price));

/** Formats a price change with as many decimals as the price: +1.25. */
export const formatPriceMove = (move: number, price: number) =>
  formatSignedFixed(move, priceDecimals(price));
