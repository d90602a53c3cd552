/**
 * A local IB Gateway for the demo and for tests. It implements the API's socket protocol, keeps an
 * account and each client's orders, fills them at market prices, and serves historical and live
 * data.
 */
import type { FundamentalsMode } from './fundamentals';
import { Gateway, type ReceivedMessage } from './gateway';
import { createGeneratedMarket } from './generated-market';
import { createStillMarket, type Market } from './market';
import type { OrderList } from './order-messages';
import { isOpen, type Execution, type Order, type OrderTerms, type Refusal } from './orders';
import { exchangeHours, longHours, noHours } from './trading-hours';

export type { ReceivedMessage } from './gateway';

export interface IbGatewayOptions {
  /** Defaults to a free port. */
  port?: number;
  /** Fixed prices, which only `setPrice` changes. Defaults to the generated market. */
  prices?: Record<string, number>;
  /** The past of fixed prices. By default, they have always been the same. */
  bars?: Market['bars'];
  /** Seed of the generated market. */
  seed?: number;
  /** Defaults to true with fixed prices, else to false. */
  alwaysOpen?: boolean;
  accountId?: string;
  otherAccountIds?: readonly string[];
  portfolioLagMs?: number;
  cash?: number;
  baseCurrency?: string;
  /** Maximum number of symbols per client; quotes and bars count alike. */
  lines?: number;
  now?: () => number;
}

export async function startIbGatewayStandIn({
  port = 0,
  prices,
  bars,
  seed,
  alwaysOpen = prices !== undefined,
  accountId = 'DU1234567',
  otherAccountIds = [],
  portfolioLagMs = 1000,
  cash = 100_000,
  baseCurrency = 'USD',
  lines = 100,
  now = Date.now,
}: IbGatewayOptions = {}) {
  const stillMarket = prices && { ...createStillMarket(prices), ...(bars && { bars }) };
  const market = stillMarket ?? createGeneratedMarket({ seed, alwaysOpen });
  const longestHours = stillMarket ? noHours : longHours;
  const gateway = new Gateway({
    market,
    accountId,
    otherAccountIds,
    portfolioLagMs,
    cash,
    baseCurrency,
    lines,
    now,
    hours: alwaysOpen ? longestHours : exchangeHours,
  });
  let listeningPort = await gateway.listen(port);

  return {
    get port() {
      return listeningPort;
    },
    /** All messages received from clients, in order. */
    received: gateway.received as readonly ReceivedMessage[],
    orders: gateway.book.orders as readonly Order[],
    executions: gateway.book.executions as readonly Execution[],
    connectedClients: () => [...gateway.sessions].map(({ clientId }) => clientId),
    hold: (symbol: string, quantity: number, averageCost: number) =>
      gateway.hold(symbol, quantity, averageCost),
    /** Before the first trade of a day, each share becomes `factor` shares. Ends the symbol's orders. */
    split: (symbol: string, factor: number, price: number): void => {
      for (const order of gateway.book.orders)
        if (order.symbol === symbol && isOpen(order)) gateway.book.cancelManually(order);
      gateway.account.split(symbol, factor, price);
    },
    /** The previous close is the price itself, unless one is given. */
    setPrice(symbol: string, price: number, previousClose?: number): void {
      if (!stillMarket) throw new Error('The prices of the generated market move by themselves.');
      stillMarket.set(symbol, price, previousClose);
      gateway.tick();
    },
    /** Maximum number of shares filled per market check. Each price and each tick is one. */
    setLiquidity: (shares: number) => void (gateway.book.liquidity = shares),
    /**
     * The risk check rejects the next submitted or changed order, the next with this reference, or
     * the next exit of a bracket.
     */
    refuseNext: (refusal: Refusal & { orderRef?: string; isExit?: boolean }) =>
      void gateway.refusals.push(refusal),
    /** The broker rejects an order that it had accepted. */
    refuseNow(orderRef: string, refusal: Refusal): void {
      const order = gateway.book.orders.find((one) => one.orderRef === orderRef && isOpen(one));
      if (!order) throw new Error(`There is no open order ${orderRef}.`);
      gateway.book.refuse(order, refusal);
    },
    /** Holds short sales until `reviveOrders` finds their shares. */
    holdShortSales: () => void (gateway.holdsShortSales = true),
    /** Activates inactive orders that nobody has cancelled. */
    reviveOrders: () => gateway.book.revive(),
    correctLastFill: (price: number, options?: { isListedFirst?: boolean }) =>
      gateway.book.correctLastFill(price, options),
    /** Midnight in the Gateway's time zone: it lists only the fills from now on. */
    startNewDay: () => gateway.book.startNewDay(),
    /** Closes new connections with this message, like a new paper account. */
    refuseConnections: (refusal: Refusal) => void (gateway.connectionRefusal = refusal),
    /** Accepts orders, but reports their status only after `fallSilent(false)`. */
    fallSilent: (isSilent = true) => gateway.orderReports.close(isSilent),
    /**
     * Answers nobody, and carries out what it has received only after `hang(false)`, even if its
     * client has gone. New connections are accepted. The account's orders go on trading.
     */
    hang: (isHanging = true) => gateway.traffic.close(isHanging),
    /** Omits the end of these lists while they are empty. Completed orders get no answer at all. */
    omitEnds: (...lists: OrderList[]) => void (gateway.silentLists = lists),
    /** Historical bars can take a minute. */
    holdHistory: (isHeld = true) => void (gateway.holdsHistory = isHeld),
    /** The reply to requests for a company's report; an error by default. */
    answerFundamentals: (mode: FundamentalsMode) => void (gateway.fundamentals = mode),
    /** A new Gateway's API is read-only: it refuses whatever is about orders. */
    setReadOnly: (isReadOnly = true) => void (gateway.readOnly = isReadOnly),
    /** What the user does in TWS itself, also with the orders of other clients. */
    placeManually: (terms: OrderTerms) => gateway.placeManually(terms),
    changeManually: (order: Order, terms: Partial<OrderTerms>) =>
      gateway.book.changeManually(order, terms),
    cancelManually: (order: Order) => gateway.book.cancelManually(order),
    /** Sends a message about the whole Gateway, such as 1100 for a lost link to IB. */
    announce(code: number, text: string): void {
      for (const session of gateway.sessions) {
        session.send('error', { code, message: text });
      }
    },
    /** Ends the 5-second bars of all clients, with error 10225. */
    endBars: () => gateway.sessions.forEach(({ liveData }) => liveData.endBars(true)),
    /** Prices stand still until `breakDataFarm(false)`. */
    breakDataFarm: (isBroken = true) => gateway.breakFarm(isBroken),
    /** The account has no market data for this symbol. */
    unsubscribeData: (symbol: string) => void gateway.dataFaults.unsubscribed.add(symbol),
    /** Closes all connections and accepts none. The account's orders go on trading. */
    logOut: () => gateway.close(),
    /** On another port, or on that of another login that has logged out. */
    logIn: async (onPort = listeningPort) => void (listeningPort = await gateway.listen(onPort)),
    /** Restarts the Gateway: closes all connections and accepts none for a while. */
    async restart(downMs = 0): Promise<void> {
      await gateway.close();
      await new Promise((resolve) => setTimeout(resolve, downMs));
      await gateway.listen(listeningPort);
    },
    stop: () => gateway.stop(),
  };
}

export type IbGatewayStandIn = Awaited<ReturnType<typeof startIbGatewayStandIn>>;
