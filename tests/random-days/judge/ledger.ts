/**
 * What an account must hold, computed from its fills alone. Shares no code with the product, so that
 * a fault there can't hide here.
 */
export interface Fill {
  symbol: string;
  side: 'buy' | 'sell';
  quantity: number;
  price: number;
  fee?: number;
  /** Whether the fee of an opening trade raises the average price, in place of being a loss at once. */
  isFeeInCost?: boolean;
  /** Milliseconds since 1970. */
  time: number;
  orderId: string;
  orderRef: string | null;
}

/** A position that has changed without a trade: by the user's hand, or by a split. */
export interface EnteredPosition extends Holding {
  symbol: string;
  time: number;
  /** What the broker has paid for a part of a share. */
  cash?: number;
  /** Whether shares have only come to those that were there, with their exits. */
  isAdded?: boolean;
}

export interface Holding {
  /** Negative for a short position. */
  quantity: number;
  /** 0 if nobody knows what the shares have cost. */
  averagePrice: number;
}

/** What a position has gained at a price; null if nobody knows its cost. */
export const gainOf = ({ quantity, averagePrice }: Holding, price: number): number | null =>
  averagePrice ? quantity * (price - averagePrice) : null;

export interface Ledger {
  cash: number;
  /** Of closed shares, since the first fill. */
  realized: number;
  holdings: Map<string, Holding>;
  /** What each fill has earned. */
  results: Map<Fill, number>;
}

export function keepLedger(
  startingCash: number,
  fills: readonly Fill[],
  entered: readonly EnteredPosition[] = [],
): Ledger {
  const ledger: Ledger = {
    cash: startingCash,
    realized: 0,
    holdings: new Map(),
    results: new Map(),
  };
  for (const event of mergeByTime(fills, entered)) {
    if ('side' in event) book(ledger, event);
    else {
      const { symbol, quantity, averagePrice, cash = 0 } = event;
      ledger.cash += cash;
      if (quantity === 0) ledger.holdings.delete(symbol);
      else ledger.holdings.set(symbol, { quantity, averagePrice });
    }
  }
  return ledger;
}

/** Returns what the account held of a symbol at that time; undefined if nothing. */
export function findHolding(
  symbol: string,
  time: number,
  { fills, entered }: { fills: readonly Fill[]; entered: readonly EnteredPosition[] },
): Holding | undefined {
  const isEarlier = (event: { symbol: string; time: number }) =>
    event.symbol === symbol && event.time <= time;
  return keepLedger(0, fills.filter(isEarlier), entered.filter(isEarlier)).holdings.get(symbol);
}

export const mergeByTime = <Event extends { time: number }>(
  fills: readonly Fill[],
  events: readonly Event[],
) => [...fills, ...events].toSorted((first, next) => first.time - next.time);

function book(ledger: Ledger, fill: Fill): void {
  const { symbol, side, quantity, price, fee = 0, isFeeInCost = false } = fill;
  const before = ledger.holdings.get(symbol) ?? { quantity: 0, averagePrice: 0 };
  const change = side === 'buy' ? quantity : -quantity;
  const after = before.quantity + change;
  ledger.cash -= change * price + fee;

  const isClosing = before.quantity * change < 0;
  const closed = isClosing ? Math.min(Math.abs(before.quantity), quantity) : 0;
  const direction = before.quantity > 0 ? 1 : -1;
  const costs = isClosing || !isFeeInCost ? 0 : fee;
  const result = closed * (price - before.averagePrice) * direction - (fee - costs);
  ledger.results.set(fill, result);
  ledger.realized += result;

  let averagePrice = before.averagePrice;
  if (!isClosing) {
    averagePrice = (before.quantity * before.averagePrice + change * price + costs) / after;
  } else if (quantity > closed) {
    // The rest has opened a position in the other direction.
    averagePrice = price;
  }
  if (after === 0) ledger.holdings.delete(symbol);
  else ledger.holdings.set(symbol, { quantity: after, averagePrice });
}
