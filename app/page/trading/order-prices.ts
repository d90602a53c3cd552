import { orderTypeLabels, type ManualOrderRequest } from '../../shared/manual-orders';
import { priceDecimals } from '../../shared/price-decimals';
import {
  absentFigure,
  currencySign,
  formatFixed,
  formatSignedFixed,
  isFigure,
  roundHalfAwayFromZero,
  type Figure,
} from '../foundation/format';

export const roundOrderPrice = (price: number) =>
  roundHalfAwayFromZero(price, priceDecimals(price));

/** Formats a price for an input field: 1234.50. */
export const writeOrderPrice = (price: number) =>
  roundOrderPrice(price).toFixed(priceDecimals(price));

/** Formats a price for display: $1,234.50. */
export const formatOrderPrice = (price: number, currency: string | null = null) =>
  currencySign(currency) + formatFixed(price, priceDecimals(price));

/** Formats the type and price of an order: MKT, $190.00 for a limit order, STP LMT $185.00. */
export function describeOrderPrice(
  { orderType, lockCapturedPrice }: Pick<ManualOrderRequest, 'orderType' | 'lockCapturedPrice'>,
  price: Figure,
): string {
  const label = orderTypeLabels[orderType];
  const written = isFigure(price) ? formatOrderPrice(price) : null;
  switch (orderType) {
    case 'market':
      return lockCapturedPrice && written ? `${orderTypeLabels.limit} ${written}` : label;
    case 'limit':
      return written ?? absentFigure;
    case 'stop':
      return written ? `${label} ${written}` : absentFigure;
  }
}

/** Formats a price change with as many decimals as the price: +1.25. */
export const formatPriceMove = (move: number, price: number) =>
  formatSignedFixed(move, priceDecimals(price));
