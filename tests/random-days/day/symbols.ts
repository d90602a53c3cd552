/** The shares of the watchlist. */
export const SYMBOLS = ['AAPL', 'ACME'] as const;

export const PAIR = 'BTC-USD';
