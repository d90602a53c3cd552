import { createServer, type Server } from 'node:net';
import type { AddressInfo } from 'node:net';
import { Account } from './account';
import { contractOf, dollarsFor, nameOf, partsOf, withOtherContracts } from './contracts';
import type { FundamentalsMode } from './fundamentals';
import { Gate } from './gate';
import { createHistory } from './history';
import type { DataFaults } from './live-data';
import type { Market } from './market';
import { executionMessages, orderMessages, type OrderList } from './order-messages';
import { OrderBook } from './order-book';
import type { Execution, Order, OrderTerms, Refusal } from './orders';
import { Session } from './session';
import type { TradingHours } from './trading-hours';

/** The master client id of the Gateway's settings, which receives the orders of every client. */
const masterClientId = 101;
const clientIdInUse: Refusal = {
  code: 326,
  text: 'Unable to connect as the client id is already in use. Retry with a unique client id.',
};
/** Interval at which quotes and orders are compared with the market. */
const tickMs = 250;
/** How often a client hears of its account, beside each trade. Positions have older prices meanwhile. */
const accountMs = 180_000;

export interface ReceivedMessage {
  clientId: number;
  fields: string[];
  bytes: Buffer;
}

export interface GatewayOptions {
  market: Market;
  accountId: string;
  /** Other accounts of the same login. Only their orders and fills are sent. */
  otherAccountIds: readonly string[];
  /** Delay of portfolio messages after a fill. */
  portfolioLagMs: number;
  hours: TradingHours;
  /** In dollars. */
  cash: number;
  /** Of the account's figures: USD, EUR, CAD or ILS. */
  baseCurrency: string;
  /** Maximum number of symbols that a client may subscribe to at once. */
  lines: number;
  now: () => number;
}

/**
 * State that outlives a connection: the market, the account, the orders and the connected clients.
 */
export class Gateway {
  readonly sessions = new Set<Session>();
  readonly received: ReceivedMessage[] = [];
  readonly market: Market;
  readonly now: () => number;
  readonly lines: number;
  readonly account: Account;
  readonly book: OrderBook;
  readonly answerHistory: ReturnType<typeof createHistory>;
  /** Applies to the next submitted or changed order, or to the one with this reference. */
  readonly refusals: (Refusal & { orderRef?: string; isExit?: boolean })[] = [];
  /** Rejects all requests about orders, like a read-only API. */
  readOnly = false;
  /** All messages from and to clients. */
  readonly traffic = new Gate();
  /** What the Gateway says about orders. */
  readonly orderReports = new Gate();
  /** Lists that get no end while they are empty. Completed orders then get no answer at all. */
  silentLists: readonly OrderList[] = [];
  /** Requests for historical bars get no answer. */
  holdsHistory = false;
  /** Closes each new connection with this message. */
  connectionRefusal: Refusal | null = null;
  /** Holds short sales until shares are found. */
  holdsShortSales = false;
  fundamentals: FundamentalsMode = 'refuse';
  readonly dataFaults: DataFaults = { isFarmBroken: false, unsubscribed: new Set() };
  private server: Server | null = null;
  private readonly timers: NodeJS.Timeout[];

  constructor(private readonly options: GatewayOptions) {
    this.market = withOtherContracts(options.market);
    this.now = options.now;
    this.lines = options.lines;
    this.account = new Account(options.accountId, this.market, this.now, options.cash);
    this.answerHistory = createHistory(this.market, this.now);
    this.book = new OrderBook(
      this.market,
      {
        changed: (order) => this.tellOrderClients(order.clientId, orderMessages(order)),
        executed: (execution) => {
          const { account, symbol } = execution.order;
          // The parts of a combination are booked one by one.
          const isCombination = partsOf(symbol).length > 0;
          if (account === this.account.id && !isCombination) this.account.book(execution);
          this.tellExecution(execution);
          setTimeout(() => this.tellAccounts(), options.portfolioLagMs).unref();
        },
        corrected: (execution) => this.tellExecution(execution),
        refused: (clientId, orderId, { code, text }) => {
          for (const session of this.sessions) {
            if (session.clientId !== clientId) continue;
            this.orderReports.pass(() =>
              session.send('error', { reqId: orderId, code, message: text }),
            );
          }
        },
        review: (order) => this.takeRefusal(order) ?? this.account.review(order),
        lacksShares: (order) => this.holdsShortSales && this.account.sellsShort(order),
      },
      this.now,
      options.hours,
    );
    this.timers = [
      setInterval(() => this.tick(), tickMs),
      setInterval(() => this.tellAccounts(), accountMs),
    ];
    for (const timer of this.timers) timer.unref();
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

  /** Closes all connections and accepts no new ones until it listens again. */
  async close(): Promise<void> {
    const server = this.server;
    this.server = null;
    for (const { socket } of this.sessions) socket.destroy();
    if (server) await new Promise((resolve) => server.close(resolve));
  }

  async stop(): Promise<void> {
    this.timers.forEach(clearInterval);
    await this.close();
  }

  start(session: Session, clientId: number): void {
    const isTaken = [...this.sessions].some((other) => other.clientId === clientId);
    const refusal = isTaken ? clientIdInUse : this.connectionRefusal;
    if (refusal) session.send('error', { code: refusal.code, message: refusal.text });
    else {
      session.clientId = clientId;
      const accounts = [this.account.id, ...this.options.otherAccountIds];
      session.send('managedAccounts', { accounts: accounts.join() });
      session.send('nextOrderId', { orderId: this.book.nextIdOf(clientId) });
    }
    this.tellFarm(session);
    if (refusal) session.socket.end();
  }

  /** A reconnect of the data farm ends all 5-second bars without a word. */
  breakFarm(isBroken: boolean): void {
    this.dataFaults.isFarmBroken = isBroken;
    for (const session of this.sessions) {
      session.liveData.endBars(false);
      this.tellFarm(session);
    }
  }

  private tellFarm(session: Session): void {
    const [code, state] = this.dataFaults.isFarmBroken ? [2103, 'broken'] : [2104, 'OK'];
    session.send('error', { code, message: `Market data farm connection is ${state}:usfarm` });
  }

  place(clientId: number, orderId: number, terms: OrderTerms, transmit: boolean): void {
    this.book.place(clientId, orderId, this.withAccount(terms), transmit);
  }

  /** An order entered in TWS itself. */
  placeManually(terms: OrderTerms): Order {
    return this.book.placeManually(this.withAccount(terms));
  }

  private withAccount(terms: OrderTerms): OrderTerms {
    return { ...terms, account: terms.account || this.account.id };
  }

  tick(): void {
    this.book.match();
    for (const session of this.sessions) {
      session.liveData.sendUpdates();
      if (session.followedPnL.size) this.tellPnL(session);
    }
  }

  hold(symbol: string, quantity: number, averageCost: number): void {
    this.account.hold(symbol, quantity, averageCost);
    this.tellAccounts();
  }

  private tellAccounts(): void {
    for (const session of this.sessions) if (session.followsAccount) this.tellAccount(session);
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
      // Value names of a new installation; an updated one omits the prefix.
      '$LEDGER-RealizedPnL': figures.realized,
      '$LEDGER-UnrealizedPnL': figures.unrealized,
    };
    const account = this.account.id;
    const currency = this.options.baseCurrency;
    const rate = 1 / dollarsFor(currency);
    for (const [key, value] of Object.entries(values)) {
      session.send('accountValue', { key, value: (value * rate).toFixed(2), currency, account });
    }
    const exchange = { key: '$LEDGER-ExchangeRate', account };
    session.send('accountValue', { ...exchange, value: rate.toFixed(7), currency: 'USD' });
    session.send('accountValue', { ...exchange, value: '1.00', currency: 'BASE' });
    for (const one of this.account.positions()) {
      session.send('portfolioValue', {
        ...one,
        ...contractOf(one.symbol),
        position: one.quantity,
        unrealizedPnL: one.unrealized,
        realizedPnL: one.realized,
        account,
      });
    }
  }

  tellPnL(session: Session): void {
    const { daily, unrealized, realized } = this.account.figures();
    const rate = 1 / dollarsFor(this.options.baseCurrency);
    for (const reqId of session.followedPnL) {
      const figures = {
        dailyPnL: daily * rate,
        unrealizedPnL: unrealized * rate,
        realizedPnL: realized * rate,
      };
      session.sendIfNew('dailyPnL', reqId, figures);
    }
    for (const [reqId, contractId] of session.followedPositionPnL) {
      const held = this.account.positions().find(({ symbol }) => symbol === nameOf(contractId));
      if (!held) continue;
      const { quantity: position, daily: dailyPnL, marketValue } = held;
      const results = { unrealizedPnL: held.unrealized, realizedPnL: held.realized };
      session.sendIfNew('positionPnL', reqId, { position, dailyPnL, marketValue, ...results });
    }
  }

  private takeRefusal({ orderRef, parentId }: Order): Refusal | null {
    const isMeant = (one: (typeof this.refusals)[number]) =>
      (one.orderRef ?? orderRef) === orderRef && (!one.isExit || parentId > 0);
    const place = this.refusals.findIndex(isMeant);
    return place < 0 ? null : this.refusals.splice(place, 1)[0]!;
  }

  private tellOrderClients(clientId: number, data: Buffer): void {
    for (const session of this.sessions) {
      if (session.clientId === clientId || session.clientId === masterClientId) {
        this.orderReports.pass(() => session.write(data));
      }
    }
  }
}
