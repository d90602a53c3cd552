/** The tick size is $0.01 from $1 up, and $0.0001 below. */
export const priceDecimals = (price: number): 2 | 4 => (price !== 0 && Math.abs(price) < 1 ? 4 : 2);

/** Returns the tick size at a price. */
export const tickOf = (price: number): number => 10 ** -priceDecimals(price);

/** How far beyond its trigger a protective stop's limit lies, so that it fills in a moving market. */
export const roomBeyondTrigger = (trigger: number): number => Math.max(0.05, trigger * 0.0002);
