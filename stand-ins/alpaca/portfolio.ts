/*
 * Keeps an account's cash and its positions in memory, with short positions as negative
 * quantities. Buying and selling share one signed calculation, and a position that a fill or split
 * brings to zero is removed.
 */
import { roundShares, type Side } from './orders';

export interface Position {
  symbol: string;
  /** Negative for a short position. */
  quantity: number;
  averagePrice: number;
}

/** Cash and positions, which every fill changes. */
export function createPortfolio(startingCash: number) {
  const positions = new Map<string, Position>();
  let cash = startingCash;

  function fill(symbol: string, side: Side, quantity: number, price: number): void {
    const change = side === 'buy' ? quantity : -quantity;
    cash -= change * price;
    const { quantity: before = 0, averagePrice = 0 } = positions.get(symbol) ?? {};
    // Rounding removes binary remainders, so that buying 0.1 and 0.2 and selling 0.3 reaches
    // exactly 0.
    const after = roundShares(before + change);
    if (after === 0) {
      positions.delete(symbol);
      return;
    }
    // Adding to a position averages: 10 at 100 and 30 at 120 make 115. Reducing keeps the average.
    // Crossing zero starts afresh: 10 held and 15 sold leave -5 at the sale's price.
    const grows = before * change >= 0;
    const turns = before * after < 0;
    const average = (before * averagePrice + change * price) / after;
    positions.set(symbol, {
      symbol,
      quantity: after,
      averagePrice: turns ? price : grows ? average : averagePrice,
    });
  }

  return {
    get cash(): number {
      return cash;
    },
    positions,
    quantityOf(symbol: string): number {
      return positions.get(symbol)?.quantity ?? 0;
    },
    deposit(amount: number): void {
      cash += amount;
    },
    hold: (symbol: string, quantity: number, averagePrice: number): void =>
      void positions.set(symbol, { symbol, quantity, averagePrice }),
    /** Keeps whole shares, and pays the price for the rest. */
    split(symbol: string, factor: number, price: number): void {
      const position = positions.get(symbol);
      if (!position) return;
      const exact = position.quantity * factor;
      const quantity = Math.trunc(exact);
      // With a factor of 0.5, 5 shares become 2.5: 2 stay and 0.5 is paid out. For a short
      // position the fraction is negative, so cash falls.
      cash += (exact - quantity) * price;
      if (quantity === 0) positions.delete(symbol);
      else
        positions.set(symbol, { symbol, quantity, averagePrice: position.averagePrice / factor });
    },
    fill,
  };
}

export type Portfolio = ReturnType<typeof createPortfolio>;
