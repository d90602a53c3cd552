import express from 'express';
import { createFaults, createMarket, type Market, type MarketOptions } from '../market-feed';
import { createAccount } from './account';
import { createPortfolio } from './portfolio';
import { tradingRoutes, type KeyPair } from './routes';
import { createTradingDesk } from './trading-desk';

export interface AccountOptions extends MarketOptions {
  keys?: KeyPair;
  accountNumber?: string;
  startingCash?: number;
  /** The market of a running market feed. Defaults to a new one with the same prices. */
  market?: Market;
  now?: () => number;
}

/**
 * One account, its API as an Express application, and all that a test can do to both. It trades
 * only when `look` is called.
 */
export function createControlledAccount(options: AccountOptions) {
  const { startingCash = 100_000, accountNumber, now = Date.now } = options;
  const keys = options.keys ?? { keyId: 'PKLOCALKEY', secretKey: 'local-secret' };
  const market = options.market ?? createMarket(options);
  const portfolio = createPortfolio(startingCash);
  const account = createAccount({ accountNumber, market, portfolio, now });
  const { buyingPower } = account;
  const desk = createTradingDesk({ market, portfolio, buyingPower, now });
  const faults = createFaults();

  const application = express();
  application.disable('x-powered-by');
  application.use((_request, reply, next) => {
    reply.set('Date', new Date(now()).toUTCString());
    next();
  });
  application.use(faults.handler);
  application.use(tradingRoutes(desk, account, keys));

  const { submit, replace, cancel, look, ...deskControls } = desk;
  return {
    application,
    keys,
    market,
    /** `orders` may be changed, to create states that only a real exchange produces. */
    ...deskControls,
    failNext: faults.failNext,
    deposit: account.deposit,
    /** Replaces a position. An average price of 0 is that of transferred shares. */
    hold: portfolio.hold,
    /** Each share becomes `factor` shares. A reverse split also ends the symbol's orders. */
    split: (symbol: string, factor: number, price: number): void => {
      if (factor < 1) desk.endAll(symbol);
      portfolio.split(symbol, factor, price);
    },
    /** What the user does at Alpaca's own site. The bodies are those of the API. */
    site: { submit, replace, cancel },
    /** Matches all orders now. */
    look: (): void => {
      account.noteDay();
      look();
    },
  };
}
