/**
 * A local IB Gateway for play and tests: it speaks the API's socket protocol, keeps an account and
 * the orders of each client, fills them at the market's prices and serves history and live data.
 */
import type { FundamentalsMode } from './fundamentals';
import { Gateway, type ReceivedMessage } from './gateway';
import { createGeneratedMarket } from './generated-market';
import { createStillMarket } from './market';
import { isOpen, type Order, type OrderTerms, type Refusal } from './orders';
import { exchangeHours, longHours, noHours } from './trading-hours';

export type { ReceivedMessage } from './gateway';

export interface IbGatewayOptions {
  /** A free one without it. */
  port?: number;
  /** Prices that stand still until `setPrice` moves them; without them the generated market. */
  prices?: Record<string, number>;
  /** Of the generated market. */
  seed?: number;
  /** By default only with prices that stand still. */
  alwaysOpen?: boolean;
  accountId?: string;
  otherAccountIds?: readonly string[];
  portfolioLagMs?: number;
  cash?: number;
  masterClientId?: number;
  /** How many symbols a client may follow at once; quotes and bars count alike. */
  lines?: number;
  now?: () => number;
}

export async function startIbGatewayStandIn({
  port = 0,
  prices,
  seed,
  alwaysOpen = prices !== undefined,
  accountId = 'DU1234567',
  otherAccountIds = [],
  portfolioLagMs = 1000,
  cash = 100_000,
  masterClientId = 101,
  lines = 100,
  now = Date.now,
}: IbGatewayOptions = {}) {
  const stillMarket = prices && createStillMarket(prices);
  const market = stillMarket ?? createGeneratedMarket({ seed, alwaysOpen });
  const longestHours = stillMarket ? noHours : longHours;
  const gateway = new Gateway({
    ...{ market, accountId, otherAccountIds, portfolioLagMs, cash, masterClientId, lines, now },
    hours: alwaysOpen ? longestHours : exchangeHours,
  });
  const listeningPort = await gateway.listen(port);

  return {
    port: listeningPort,
    /** Everything that clients have sent, in order. */
    received: gateway.received as readonly ReceivedMessage[],
    orders: gateway.book.orders as readonly Order[],
    connectedClients: () => [...gateway.sessions].map(({ clientId }) => clientId),
    hold: (symbol: string, quantity: number, averageCost: number) =>
      gateway.account.hold(symbol, quantity, averageCost),
    setPrice(symbol: string, price: number): void {
      if (!stillMarket) throw new Error('The prices of the generated market move by themselves.');
      stillMarket.set(symbol, price);
      gateway.tick();
    },
    /** How many shares one look at the market fills; each price and each tick is one. */
    setLiquidity: (shares: number) => void (gateway.book.liquidity = shares),
    /** The risk check refuses the next released or changed order, or the next with this reference. */
    refuseNext: (refusal: Refusal & { orderRef?: string }) => void gateway.refusals.push(refusal),
    /** The broker refuses an order that it has accepted. */
    refuseNow(orderRef: string, refusal: Refusal): void {
      const order = gateway.book.orders.find((one) => one.orderRef === orderRef && isOpen(one));
      if (!order) throw new Error(`There is no open order ${orderRef}.`);
      gateway.book.refuse(order, refusal);
    },
    /** Short sales wait until their shares are found, which `reviveOrders` does. */
    holdShortSales: () => void (gateway.holdsShortSales = true),
    /** Inactive orders that nobody has cancelled come to life. */
    reviveOrders: () => gateway.book.revive(),
    correctLastFill: (price: number) => gateway.book.correctLastFill(price),
    /** Ends new connections with these words, as for a new paper account. */
    refuseConnections: (refusal: Refusal) => void (gateway.connectionRefusal = refusal),
    /** Orders are taken in, but nothing is said about them any more. */
    fallSilent: (silent = true) => void (gateway.silent = silent),
    /** How requests for a company's report are answered; refused by default. */
    answerFundamentals: (mode: FundamentalsMode) => void (gateway.fundamentals = mode),
    refuseOrderReads: () => void (gateway.readOnly = true),
    placeManually: (terms: OrderTerms) => gateway.placeManually(terms),
    /** A message about the whole Gateway, such as 1100 for its lost link to IB. */
    announce(code: number, text: string): void {
      for (const session of gateway.sessions) {
        session.send('error', { reqId: -1, code, message: text });
      }
    },
    /** The Gateway's restart: connections end, and for a while it takes no new ones. */
    async restart(downMs = 0): Promise<void> {
      await gateway.close();
      await new Promise((resolve) => setTimeout(resolve, downMs));
      await gateway.listen(listeningPort);
    },
    stop: () => gateway.stop(),
  };
}

export type IbGatewayStandIn = Awaited<ReturnType<typeof startIbGatewayStandIn>>;
