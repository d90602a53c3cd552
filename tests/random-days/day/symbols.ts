import fc from 'fast-check';

/** The shares of the watchlist. */
export const SYMBOLS = ['AAPL', 'ACME'] as const;

export const symbol = fc.constantFrom<string>(...SYMBOLS);

export const PAIR = 'BTC-USD';

/** The share that strategies read beside the one that they trade. */
export const otherThan = (symbol: string) => SYMBOLS.find((one) => one !== symbol)!;
