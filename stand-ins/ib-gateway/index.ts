/**
 * A local IB Gateway for play and tests: it speaks the API's socket protocol, keeps an account and
 * the orders of each client, fills them at the market's prices and serves history and live data.
 */
import type { FundamentalsMode } from './fundamentals';
import { Gateway, type ReceivedMessage } from './gateway';
import { createGeneratedMarket } from './generated-market';
import { createStillMarket } from './market';
import type { Order, OrderTerms, Refusal } from './orders';

export type { ReceivedMessage } from './gateway';

interface IbGatewayOptions {
  /** A free one without it. */
  port?: number;
  /** Prices that stand still until `setPrice` moves them; without them the generated market. */
  prices?: Record<string, number>;
  /** Of the generated market. */
  seed?: number;
  alwaysOpen?: boolean;
  accountId?: string;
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
  alwaysOpen,
  accountId = 'DU1234567',
  cash = 100_000,
  masterClientId = 101,
  lines = 100,
  now = Date.now,
}: IbGatewayOptions = {}) {
  const stillMarket = prices && createStillMarket(prices);
  const market = stillMarket ?? createGeneratedMarket({ seed, alwaysOpen });
  const gateway = new Gateway({ market, accountId, cash, masterClientId, lines, now });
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
    /** Orders are taken in, but nothing is said about them any more. */
    fallSilent: (silent = true) => void (gateway.silent = silent),
    /** How requests for a company's report are answered; refused by default. */
    answerFundamentals: (mode: FundamentalsMode) => void (gateway.fundamentals = mode),
    refuseOrderReads: () => void (gateway.readOnly = true),
    /** An order that the user types into the workstation itself. */
    placeManually: (terms: OrderTerms) => gateway.book.placeManually(terms),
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
