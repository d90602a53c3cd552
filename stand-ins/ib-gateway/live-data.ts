/*
 * Keeps the quotes and bars that one connection follows, and turns the market's state into
 * messages for it. `followQuotes` and `followBars` register a request under its id if `isAllowed`
 * agrees; from then on, repeated calls of `sendUpdates` deliver ended bars and changed prices. All
 * times come from `now`, so a test's clock decides when a bar ends. The faults are shared between
 * connections and are read anew at each call.
 */
import { message } from './messages';
import type { Market, Quote } from './market';

const barMs = 5000;
const priceTicks = {
  bid: 1,
  ask: 2,
  last: 4,
  previousClose: 9,
  regularPrice: 57,
} as const;
const volumeTick = 8;
const tradeTimeTick = 45;

/** What keeps prices away, for all connections. */
export interface DataFaults {
  /** Nothing arrives until it is mended. */
  isFarmBroken: boolean;
  /** Symbols without prices for lack of a subscription. Only a notice says so. */
  unsubscribed: Set<string>;
}

const unsubscribedText =
  'Part of requested market data is not subscribed. Subscription-independent ticks are still active.';
const bustText =
  'Bust event occurred, current subscription is deactivated. Please resubscribe real-time bars immediately.';

/** Quotes and 5-second bars that one connection subscribes to. */
export class LiveData {
  /**
   * `sent` is the quote as the client knows it. It starts empty, so the first update contains
   * every field.
   */
  private readonly quotes = new Map<string, { symbol: string; sent: Partial<Quote> }>();
  /**
   * `nextBar` is the start, in epoch milliseconds, of the earliest bar not yet sent.
   */
  private readonly bars = new Map<string, { symbol: string; nextBar: number }>();

  constructor(
    private readonly market: Market,
    private readonly now: () => number,
    /** Maximum number of symbols per account; quotes and bars count alike. */
    private readonly lines: number,
    private readonly faults: DataFaults,
    private readonly send: (data: Buffer) => void,
  ) {}

  followQuotes(reqId: string, symbol: string): void {
    if (!this.isAllowed(reqId, symbol)) return;
    this.quotes.set(reqId, { symbol, sent: {} });
    this.send(message('marketDataType', { reqId }));
    if (this.faults.unsubscribed.has(symbol)) {
      this.send(message('error', { reqId, code: 10090, message: unsubscribedText }));
    }
    this.sendUpdates();
  }

  followBars(reqId: string, symbol: string): void {
    if (!this.isAllowed(reqId, symbol)) return;
    // Rounds down to a multiple of five seconds: a request at 15:00:07 gets the bar of 15:00:05
    // first, sent once 15:00:10 is reached.
    this.bars.set(reqId, { symbol, nextBar: Math.floor(this.now() / barMs) * barMs });
  }

  stop(reqId: string): void {
    this.quotes.delete(reqId);
    this.bars.delete(reqId);
  }

  /** Ends all bars, with an error or without a word. */
  endBars(isTold: boolean): void {
    for (const reqId of isTold ? this.bars.keys() : []) {
      this.send(message('error', { reqId, code: 10225, message: bustText }));
    }
    this.bars.clear();
  }

  /** Sends what has changed since the last call. */
  sendUpdates(): void {
    // Leaves `sent` and `nextBar` as they are, so the first call after the break sends all bars
    // missed, but only the latest quote.
    if (this.faults.isFarmBroken) return;
    const now = this.now();
    for (const [reqId, followed] of this.bars) {
      // Several bars may have ended since the last call. If 12 seconds have passed since
      // `nextBar`, two are sent and the third waits.
      while (followed.nextBar + barMs <= now) {
        const { symbol, nextBar } = followed;
        followed.nextBar += barMs;
        const [bar] = this.market.bars(symbol, nextBar, nextBar + barMs, barMs, false);
        const last = this.market.quote(symbol, now)?.last;
        // Without a trade, the last price stays.
        const shown = bar ?? { open: last, high: last, low: last, close: last, volume: 0 };
        const time = nextBar / 1000;
        // Assumes trades of up to 100 shares: 250 shares count as 3 trades, and an empty bar as 0.
        const count = Math.ceil(shown.volume / 100);
        this.send(message('realtimeBar', { ...shown, reqId, time, average: shown.close, count }));
      }
    }
    for (const [reqId, { symbol, sent }] of this.quotes) {
      const quote = this.market.quote(symbol, now);
      // Skipped before `sent` changes, so no price counts as delivered.
      if (!quote || this.faults.unsubscribed.has(symbol)) continue;
      const updates: Buffer[] = [];
      for (const [name, tickType] of Object.entries(priceTicks)) {
        const price = quote[name as keyof typeof priceTicks];
        if (sent[name as keyof typeof priceTicks] === price) continue;
        updates.push(message('tickPrice', { reqId, tickType, price, size: 100 }));
      }
      if (sent.volume !== quote.volume) {
        updates.push(message('tickSize', { reqId, tickType: volumeTick, size: quote.volume }));
      }
      if (sent.tradedAt !== quote.tradedAt) {
        const value = Math.floor(quote.tradedAt / 1000);
        updates.push(message('tickText', { reqId, tickType: tradeTimeTick, value }));
      }
      // One trade is several messages, which arrive together.
      if (updates.length > 0) this.send(Buffer.concat(updates));
      // Copies the values, so the next call compares with what was sent even if the market reuses
      // its object.
      Object.assign(sent, quote);
    }
  }

  private isAllowed(reqId: string, symbol: string): boolean {
    const refuse = (code: number, text: string) => {
      this.send(message('error', { reqId, code, message: text }));
      return false;
    };
    if (!this.market.quote(symbol, this.now())) {
      return refuse(200, 'No security definition has been found for the request');
    }
    // Counts requests, so a symbol with both quotes and bars takes two lines.
    if (this.quotes.size + this.bars.size < this.lines) return true;
    return refuse(101, 'Max number of tickers has been reached');
  }
}
