import { keepLedger, type EnteredPosition, type Fill, type Holding } from '../judge/ledger';
import type { Market } from '../market/market';
import type { DayClock } from '../world/clock';

interface Account {
  listFills: () => readonly Fill[];
  /** Keeps whole shares, and pays the price for the rest. */
  split: (symbol: string, factor: number, price: number) => void;
  /** Replaces the position. */
  hold: (symbol: string, quantity: number, averagePrice: number) => void;
}

/** Changes an account's positions without an order, and keeps what has become of them. */
export class UnorderedChanges {
  readonly list: EnteredPosition[] = [];

  constructor(
    private readonly account: Account,
    market: Market,
    private readonly clock: DayClock,
  ) {
    for (const { symbol, factor, at } of market.splits) {
      const price = market.previousClose(symbol, at);
      const apply = () => this.split(symbol, factor, price);
      clock.after(at - clock.now, apply, { isOutside: true });
    }
  }

  /** From another broker, or as a part of a share from a dividend, which only shares bring. */
  receive(symbol: string, quantity: number, price: number): void {
    const held = this.find(symbol) ?? { quantity: 0, averagePrice: 0 };
    if (held.quantity < 0 || (quantity < 1 && held.quantity === 0)) return;
    const total = held.quantity + quantity;
    const averagePrice = (held.quantity * held.averagePrice + quantity * price) / total;
    this.account.hold(symbol, total, averagePrice);
    const { now: time } = this.clock;
    this.list.push({ symbol, quantity: total, averagePrice, time, isAdded: true });
  }

  private split(symbol: string, factor: number, price: number): void {
    this.account.split(symbol, factor, price);
    const held = this.find(symbol);
    if (!held) return;
    const shares = held.quantity * factor;
    this.list.push({
      symbol,
      quantity: Math.trunc(shares),
      averagePrice: held.averagePrice / factor,
      cash: (shares - Math.trunc(shares)) * price,
      time: this.clock.now,
    });
  }

  private find(symbol: string): Holding | undefined {
    return keepLedger(0, this.account.listFills(), this.list).holdings.get(symbol);
  }
}
