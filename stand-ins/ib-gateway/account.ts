/*
 * Keeps the books of a simulated brokerage account: fills change cash, holdings and realized
 * profit, and the figures are computed from these and current quotes on request. Daily profit
 * compares the present with a snapshot from the start of the day, which each change of the books
 * must take first.
 */
import { etDateOf } from '../../app/shared/market-time';
import { exchangeRateOf, multiplierOf } from './contracts';
import type { Market } from './market';
import type { Execution, Order, Refusal } from './orders';

export interface Holding {
  symbol: string;
  quantity: number;
  /** For one contract, in its currency. */
  averageCost: number;
  realized: number;
}

/** A cash account with 2:1 margin. */
export class Account {
  readonly holdings = new Map<string, Holding>();
  /**
   * By execution id. `realized` is null for a fill that closed nothing.
   */
  readonly commissions = new Map<string, { commission: number; realized: number | null }>();
  private realized = 0;
  /** Equity at the start of the day, from which the daily P&L is computed. */
  private dayStart = { date: '', cash: 0, quantities: new Map<string, number>() };

  constructor(
    readonly id: string,
    private readonly market: Market,
    private readonly now: () => number,
    private cash: number,
  ) {}

  /** Held since the previous day. */
  hold(symbol: string, quantity: number, averageCost: number): void {
    this.noteDay();
    // Entered in the snapshot too, so the holding counts as value at the start and not as today's
    // profit.
    this.dayStart.quantities.set(symbol, quantity);
    this.holdings.set(symbol, { symbol, quantity, averageCost, realized: 0 });
  }

  /** Keeps whole shares, and pays the price for the rest. */
  split(symbol: string, factor: number, price: number): void {
    this.noteDay();
    const holding = this.holdings.get(symbol);
    if (!holding) return;
    // Halving 5 shares with a factor of 0.5 gives 2.5: 2 stay, half a share is paid in cash, and
    // an average cost of 100 becomes 200.
    const exact = holding.quantity * factor;
    holding.quantity = Math.trunc(exact);
    holding.averageCost /= factor;
    this.cash += (exact - holding.quantity) * price;
    this.dayStart.quantities.set(symbol, exact);
  }

  /**
   * Takes the snapshot at the first call on a new Eastern date. It must run before cash or
   * holdings change, or the change would already be part of the day's start.
   */
  private noteDay(): void {
    const date = etDateOf(this.now()) ?? '';
    if (date === this.dayStart.date) return;
    const quantities = new Map(
      [...this.holdings].map(([symbol, { quantity }]) => [symbol, quantity]),
    );
    this.dayStart = { date, cash: this.cash, quantities };
  }

  /** Books a fill and returns its commission. */
  book({ order, shares, price: quoted, execId }: Execution): void {
    this.noteDay();
    // Price of one contract: an option quoted at 12.5 with a multiplier of 100 costs 1250.
    const price = quoted * multiplierOf(order.symbol);
    const signed = order.action === 'BUY' ? shares : -shares;
    const commission = Math.max(1, shares * 0.005);
    const holding = this.holdings.get(order.symbol) ?? {
      symbol: order.symbol,
      quantity: 0,
      averageCost: 0,
      realized: 0,
    };
    // Opposite signs mean that the fill reduces the holding. A quantity of 0 counts as opening.
    const closing = holding.quantity * signed < 0;
    let realized: number | null = null;
    if (closing) {
      const closed = Math.min(Math.abs(signed), Math.abs(holding.quantity));
      // The sign turns a falling price into a gain for a short holding. Selling 150 at 60 from 100
      // held at 50 closes 100 and realizes 1000 less the commission of 1; the other 50 become a
      // short holding at 60.
      realized = (price - holding.averageCost) * closed * Math.sign(holding.quantity) - commission;
      holding.realized += realized;
      this.realized += realized;
      if (Math.abs(signed) > closed) holding.averageCost = price;
    } else {
      // The commission makes a purchase dearer, and leaves less of a short sale.
      holding.averageCost =
        (holding.averageCost * holding.quantity + price * signed + commission) /
        (holding.quantity + signed);
    }
    // Comes after the average cost, which is weighted with the quantity before the fill.
    holding.quantity += signed;
    this.cash -= (signed * price + commission) * exchangeRateOf(order.symbol);
    this.holdings.set(order.symbol, holding);
    this.commissions.set(execId, { commission, realized });
  }

  /**
   * Orders with a parent are exempt, since they may sell what the parent has yet to buy.
   */
  sellsShort({ symbol, action, totalQuantity, parentId }: Order): boolean {
    const held = this.holdings.get(symbol)?.quantity ?? 0;
    return action === 'SELL' && !parentId && totalQuantity > held;
  }

  review(order: Order): Refusal | null {
    // The limit price counts if there is one, else the last quote.
    const price = order.lmtPrice ?? this.market.quote(order.symbol, this.now())?.last ?? 0;
    if (order.parentId || order.action !== 'BUY') return null;
    if (order.totalQuantity * price <= this.figures().buyingPower) return null;
    return {
      code: 201,
      text: 'Order rejected - reason:The account has too little buying power for this order.',
    };
  }

  positions() {
    return [...this.holdings.values()].map((holding) => {
      const quote = this.market.quote(holding.symbol, this.now());
      const marketPrice = quote?.last ?? 0;
      const size = multiplierOf(holding.symbol) * holding.quantity;
      const marketValue = marketPrice * size;
      // Without a previous close the difference is 0.
      const daily = (marketPrice - (quote?.previousClose ?? marketPrice)) * size;
      // The average cost already includes the multiplier, so it is multiplied by the quantity and
      // not by `size`.
      const unrealized = marketValue - holding.averageCost * holding.quantity;
      return { ...holding, marketPrice, marketValue, unrealized, daily };
    });
  }

  figures() {
    this.noteDay();
    const positions = this.positions();
    const sum = (read: (one: (typeof positions)[number]) => number) =>
      positions.reduce((total, one) => total + read(one) * exchangeRateOf(one.symbol), 0);
    const value = sum(({ marketValue }) => marketValue);
    const unrealized = sum((one) => one.unrealized);
    const { cash, quantities } = this.dayStart;
    const valueAtStart = [...quantities].reduce((total, [symbol, quantity]) => {
      const quote = this.market.quote(symbol, this.now());
      const price = quote?.previousClose ?? quote?.last ?? 0;
      return total + price * multiplierOf(symbol) * exchangeRateOf(symbol) * quantity;
    }, 0);
    const net = this.cash + value;
    // With cash unchanged at 1000 and 10 shares that went from 100 to 103, this is 2030 - 1000 -
    // 1000 = 30. A purchase only moves money from cash to value, so it adds no profit beyond later
    // price changes, less its commission.
    const daily = net - cash - valueAtStart;
    // Half of the holdings' value is tied up as margin: a net of 10,000 with holdings of 8,000
    // leaves 6,000 available and 12,000 of buying power.
    return {
      cash: this.cash,
      net,
      value,
      unrealized,
      realized: this.realized,
      daily,
      available: Math.max(0, net - Math.abs(value) / 2),
      buyingPower: Math.max(0, 2 * (net - Math.abs(value) / 2)),
    };
  }
}
