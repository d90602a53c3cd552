/** Shares trade in whole cents from a dollar on, in hundredths of a cent below. */
export const priceDecimals = (price: number): 2 | 4 => (price !== 0 && Math.abs(price) < 1 ? 4 : 2);

/** The smallest step of a price. */
export const tickOf = (price: number): number => 10 ** -priceDecimals(price);
