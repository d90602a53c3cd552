/** Brokers quote an option per share, but trade contracts of usually 100 shares. */

/** The asset class of a position in option contracts. */
export const OPTION_CLASS = 'us_option';

/** Expiry, C or P, and the strike price: `AAPL260116C00200000`. */
export const isOptionContract = (symbol: string): boolean => /\d{6}[CP]\d{8}$/i.test(symbol.trim());
