import { keepLedger, type EnteredPosition, type Fill } from '../judge/ledger';
import type { Market } from '../market/market';
import type { DayClock } from '../world/clock';

interface SplitAccount {
  listFills: () => readonly Fill[];
  /** Keeps whole shares, and pays the price for the rest. */
  split: (symbol: string, factor: number, price: number) => void;
}

/** Splits an account's positions when the market does. Returns the list of what has become of them. */
export function followSplits(
  { listFills, split }: SplitAccount,
  market: Market,
  clock: DayClock,
): readonly EnteredPosition[] {
  const changed: EnteredPosition[] = [];
  for (const { symbol, factor, at } of market.splits) {
    const apply = () => {
      const price = market.previousClose(symbol, at);
      split(symbol, factor, price);
      const held = keepLedger(0, listFills(), changed).holdings.get(symbol);
      if (!held) return;
      const shares = held.quantity * factor;
      changed.push({
        symbol,
        quantity: Math.trunc(shares),
        averagePrice: held.averagePrice / factor,
        cash: (shares - Math.trunc(shares)) * price,
        time: at,
      });
    };
    clock.after(at - clock.now, apply, { isOutside: true });
  }
  return changed;
}
