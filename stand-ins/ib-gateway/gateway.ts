import { createServer, type Server } from 'node:net';
import type { AddressInfo } from 'node:net';
import { Account } from './account';
import type { FundamentalsMode } from './fundamentals';
import { createHistory } from './history';
import type { Market } from './market';
import { executionMessages, listingOf, orderMessages } from './order-messages';
import { OrderBook } from './order-book';
import type { Execution, Order, OrderTerms, Refusal } from './orders';
import { Session } from './session';
import type { TradingHours } from './trading-hours';

/** How often followed quotes and orders look at the market. */
const tickMs = 250;

export interface ReceivedMessage {
  clientId: number;
  fields: string[];
  bytes: Buffer;
}

export interface GatewayOptions {
  market: Market;
  accountId: string;
  /** Others of the same login. Only their orders and fills are told. */
  otherAccountIds: readonly string[];
  /** How long the portfolio's messages lag behind the fills. */
  portfolioLagMs: number;
  hours: TradingHours;
  cash: number;
  /** Hears the orders of every client, as set in the Gateway's own settings. */
  masterClientId: number;
  /** How many symbols a client may follow at once. */
  lines: number;
  now: () => number;
}

/** What outlives a connection: the market, the account, the orders; and who is connected. */
export class Gateway {
  readonly sessions = new Set<Session>();
  readonly received: ReceivedMessage[] = [];
  readonly market: Market;
  readonly now: () => number;
  readonly lines: number;
  readonly account: Account;
  readonly book: OrderBook;
  readonly answerHistory: ReturnType<typeof createHistory>;
  /** For the next released or changed orders, each for any or for the one with a reference. */
  readonly refusals: (Refusal & { orderRef?: string })[] = [];
  /** Refuses to tell of orders, as when the API is set to be read only. */
  readOnly = false;
  /** Takes orders in but says nothing about them. */
  silent = false;
  /** Ends each new connection with these words. */
  connectionRefusal: Refusal | null = null;
  /** Short sales wait until their shares are found. */
  holdsShortSales = false;
  fundamentals: FundamentalsMode = 'refuse';
  private server: Server | null = null;
  private readonly ticking: NodeJS.Timeout;

  constructor(private readonly options: GatewayOptions) {
    this.market = options.market;
    this.now = options.now;
    this.lines = options.lines;
    this.account = new Account(options.accountId, this.market, this.now, options.cash);
    this.answerHistory = createHistory(this.market, this.now);
    this.book = new OrderBook(
      this.market,
      {
        changed: (order) => this.tellOrderClients(order.clientId, orderMessages(order)),
        executed: (execution) => {
          if (execution.order.account === this.account.id) this.account.book(execution);
          this.tellExecution(execution);
          setTimeout(() => this.tellHoldings(), options.portfolioLagMs).unref();
        },
        corrected: (execution) => this.tellExecution(execution),
        refused: (clientId, orderId, { code, text }) => {
          if (this.silent) return;
          for (const session of this.sessions) {
            if (session.clientId !== clientId) continue;
            session.send('error', { reqId: orderId, code, message: text });
          }
        },
        review: (order) => this.takeRefusal(order) ?? this.account.review(order),
        lacksShares: (order) => this.holdsShortSales && this.account.sellsShort(order),
      },
      this.now,
      options.hours,
    );
    this.ticking = setInterval(() => this.tick(), tickMs);
    this.ticking.unref();
  }

  async listen(port: number): Promise<number> {
    const server = createServer((socket) => this.sessions.add(new Session(this, socket)));
    this.server = server;
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, '127.0.0.1', resolve);
    });
    return (server.address() as AddressInfo).port;
  }

  /** Ends all connections and takes no new ones until it listens again. */
  async close(): Promise<void> {
    const server = this.server;
    this.server = null;
    for (const { socket } of this.sessions) socket.destroy();
    if (server) await new Promise((resolve) => server.close(resolve));
  }

  async stop(): Promise<void> {
    clearInterval(this.ticking);
    await this.close();
  }

  start(session: Session, clientId: number): void {
    if ([...this.sessions].some((other) => other.clientId === clientId)) {
      const text =
        'Unable to connect as the client id is already in use. Retry with a unique client id.';
      session.send('error', { reqId: -1, code: 326, message: text });
      session.socket.end();
      return;
    }
    if (this.connectionRefusal) {
      const { code, text } = this.connectionRefusal;
      session.send('error', { reqId: -1, code, message: text });
      session.send('error', {
        reqId: -1,
        code: 2104,
        message: 'Market data farm connection is OK',
      });
      session.socket.end();
      return;
    }
    session.clientId = clientId;
    session.send('managedAccounts', { accounts: this.accountIds.join() });
    session.send('nextOrderId', { orderId: this.book.nextIdOf(clientId) });
    const text = 'Market data farm connection is OK:usfarm';
    session.send('error', { reqId: -1, code: 2104, message: text });
  }

  place(clientId: number, orderId: number, terms: OrderTerms, transmit: boolean): void {
    this.book.place(clientId, orderId, this.withAccount(terms), transmit);
  }

  /** An order that the user types into the workstation itself. */
  placeManually(terms: OrderTerms): Order {
    return this.book.placeManually(this.withAccount(terms));
  }

  private withAccount(terms: OrderTerms): OrderTerms {
    return { ...terms, account: terms.account || this.account.id };
  }

  tick(): void {
    this.book.match();
    for (const session of this.sessions) {
      session.liveData.tell();
      if (session.followedPnL.size) this.tellPnL(session);
    }
  }

  get accountIds(): string[] {
    return [this.account.id, ...this.options.otherAccountIds];
  }

  private tellHoldings(): void {
    for (const session of this.sessions) {
      if (session.followsAccount) this.tellAccount(session);
      if (session.followsPositions) this.tellPositions(session);
    }
  }

  private tellExecution(execution: Execution): void {
    const data = executionMessages(-1, execution, this.account);
    this.tellOrderClients(execution.order.clientId, data);
  }

  tellAccount(session: Session): void {
    const figures = this.account.figures();
    const values = {
      NetLiquidation: figures.net,
      TotalCashValue: figures.cash,
      BuyingPower: figures.buyingPower,
      AvailableFunds: figures.available,
      ExcessLiquidity: figures.available,
      PreviousDayEquityWithLoanValue: figures.net - figures.daily,
      // As a new installation names them; an updated one leaves the prefix out.
      '$LEDGER-RealizedPnL': figures.realized,
      '$LEDGER-UnrealizedPnL': figures.unrealized,
    };
    const account = this.account.id;
    for (const [key, value] of Object.entries(values)) {
      session.send('accountValue', { key, value: value.toFixed(2), currency: 'USD', account });
    }
    for (const one of this.account.positions()) {
      session.send('portfolioValue', {
        ...listingOf(one.symbol),
        ...one,
        position: one.quantity,
        unrealizedPnL: one.unrealized,
        realizedPnL: one.realized,
        account,
      });
    }
  }

  tellPositions(session: Session): void {
    for (const one of this.account.positions()) {
      session.send('position', {
        ...listingOf(one.symbol),
        account: this.account.id,
        position: one.quantity,
        averageCost: one.averageCost,
      });
    }
  }

  tellPnL(session: Session): void {
    const { daily, unrealized, realized } = this.account.figures();
    for (const reqId of session.followedPnL) {
      const figures = { dailyPnL: daily, unrealizedPnL: unrealized, realizedPnL: realized };
      session.send('dailyPnL', { reqId, ...figures });
    }
  }

  private takeRefusal({ orderRef }: Order): Refusal | null {
    const isMeant = (one: (typeof this.refusals)[number]) =>
      (one.orderRef ?? orderRef) === orderRef;
    const place = this.refusals.findIndex(isMeant);
    return place < 0 ? null : this.refusals.splice(place, 1)[0]!;
  }

  private tellOrderClients(clientId: number, data: Buffer): void {
    if (this.silent) return;
    for (const session of this.sessions) {
      if (session.clientId === clientId || session.clientId === this.options.masterClientId) {
        session.write(data);
      }
    }
  }
}
