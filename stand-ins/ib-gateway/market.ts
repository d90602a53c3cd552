/** The market data that the stand-in needs for its prices and fills. */
export interface Quote {
  last: number;
  /** Epoch milliseconds of the last trade. */
  tradedAt: number;
  bid: number;
  ask: number;
  /** Of the current day. */
  volume: number;
  previousClose: number;
  /** Close of the latest regular session. */
  regularPrice: number;
}

export interface MarketBar {
  /** Epoch milliseconds. */
  startsAt: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
}

export interface Market {
  /** Null for an unknown symbol. */
  quote(symbol: string, now: number): Quote | null;
  /** Bars that start in [`from`, `before`), oldest first, without empty ones. */
  bars(symbol: string, from: number, to: number, barMs: number, regularHours: boolean): MarketBar[];
}

/** A market whose prices change only when a test sets them. */
export function createStillMarket(prices: Record<string, number>) {
  const anHourAgo = Date.now() - 3_600_000;
  const current = new Map(
    Object.entries(prices).map(([symbol, last]) => {
      return [symbol, { last, previousClose: last, tradedAt: anHourAgo, volume: 1_000_000 }];
    }),
  );
  return {
    /** Each price counts as a trade of 100 shares. */
    set(symbol: string, last: number, previousClose = last): void {
      const volume = (current.get(symbol)?.volume ?? 0) + 100;
      current.set(symbol, { last, previousClose, tradedAt: Date.now(), volume });
    },
    quote(symbol: string): Quote | null {
      const traded = current.get(symbol);
      if (!traded) return null;
      const { last } = traded;
      return { ...traded, bid: last, ask: last, regularPrice: last };
    },
    bars(symbol: string, from: number, to: number, barMs: number): MarketBar[] {
      const price = current.get(symbol)?.last;
      if (price === undefined) return [];
      const bars: MarketBar[] = [];
      for (let startsAt = Math.ceil(from / barMs) * barMs; startsAt < to; startsAt += barMs) {
        bars.push({ startsAt, open: price, high: price, low: price, close: price, volume: 100 });
      }
      return bars;
    },
  } satisfies Market & { set: unknown };
}
