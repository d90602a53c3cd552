import { createServer } from 'node:http';
import express from 'express';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { createFaults, createMarket, type Market, type MarketOptions } from '../market-feed';
import { createAccount } from './account';
import { createPortfolio } from './portfolio';
import { tradingRoutes, type KeyPair } from './routes';
import { createTradingDesk } from './trading-desk';

interface AlpacaOptions extends MarketOptions {
  /** Defaults to a free port. */
  port?: number;
  keys?: KeyPair;
  accountNumber?: string;
  startingCash?: number;
  /** The market of a running market feed. Defaults to a new one with the same prices. */
  market?: Market;
  now?: () => number;
}

const lookEveryMs = 250;

/**
 * A local version of Alpaca's trading API, with play money and the market feed's prices.
 * `environment` makes the app use it.
 */
export async function startAlpacaStandIn(options: AlpacaOptions = {}) {
  const { port = 0, startingCash = 100_000, accountNumber, now = Date.now } = options;
  const keys = options.keys ?? { keyId: 'PKLOCALKEY', secretKey: 'local-secret' };
  const market = options.market ?? createMarket(options);
  const portfolio = createPortfolio(startingCash);
  const account = createAccount({ accountNumber, market, portfolio, now });
  const desk = createTradingDesk({ market, portfolio, buyingPower: account.buyingPower, now });
  const faults = createFaults();

  const app = express();
  app.disable('x-powered-by');
  app.use((_request, reply, next) => {
    reply.set('Date', new Date(now()).toUTCString());
    next();
  });
  app.use(faults.handler);
  app.use(tradingRoutes(desk, account, keys));
  const server = createServer(app);
  const url = `http://127.0.0.1:${await listenOnLoopback(server, port)}`;
  const timer = setInterval(() => {
    account.noteDay();
    desk.look();
  }, lookEveryMs);

  return {
    url,
    environment: {
      ALPACA_BASE_URL: url,
      ALPACA_API_KEY_ID: keys.keyId,
      ALPACA_API_SECRET_KEY: keys.secretKey,
    },
    market,
    failNext: faults.failNext,
    rejectNext: () => desk.rejectNext(),
    /** May be changed, to create states that only a real exchange produces. */
    orders: desk.orders,
    /** Matches all orders now. Otherwise this happens four times a second. */
    look: () => desk.look(),
    deposit: (amount: number) => account.deposit(amount),

    async stop(): Promise<void> {
      clearInterval(timer);
      await closeNow(server);
    },
  };
}

export type AlpacaStandIn = Awaited<ReturnType<typeof startAlpacaStandIn>>;
