import { createServer } from 'node:http';
import express from 'express';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { alpacaBarsRoutes } from './alpaca-bars';
import { createFaults } from './faults';
import { createMarket, type MarketOptions } from './market';
import { yahooApiRoutes } from './yahoo-api';
import { yahooChartRoutes } from './yahoo-chart';
import { serveYahooStream } from './yahoo-stream';

export { createMarket, type Market, type MarketOptions, type Phase, type Quote } from './market';
export { findAlpacaAsset } from './alpaca-bars';
export { endOfDayOrder } from './day-orders';
export { companyOf, type Company } from './companies';
export { listedStocks } from './instruments';
export { createFaults, type Fault } from './faults';

interface MarketFeedOptions extends MarketOptions {
  /** Defaults to a free port. */
  port?: number;
  /** How often each symbol's quote may change on the stream. */
  updatesPerSecond?: number;
  /** Additional tickers for the screeners. */
  extraStocks?: string[];
  now?: () => number;
}

/**
 * A local version of Yahoo's chart service and quote stream and of Alpaca's market data API, all
 * with the same prices. `environment` makes the app use them.
 */
export async function startMarketFeedStandIn(options: MarketFeedOptions = {}) {
  const { port = 0, updatesPerSecond = 4, now = Date.now } = options;
  const market = createMarket(options);
  const faults = createFaults();
  const app = express();
  app.disable('x-powered-by');
  app.use(faults.handler);
  app.use(yahooApiRoutes(market, now, options.extraStocks ?? []));
  app.use(yahooChartRoutes(market, now));
  app.use(alpacaBarsRoutes(market, now));

  const server = createServer(app);
  const stream = serveYahooStream(server, market, { updatesPerSecond, now });
  const address = `127.0.0.1:${await listenOnLoopback(server, port)}`;
  const url = `http://${address}`;

  return {
    url,
    environment: {
      YAHOO_FINANCE_API_BASE: url,
      YAHOO_FINANCE_CHART_BASE: `${url}/v8/finance/chart`,
      YAHOO_FINANCE_WS_URL: `ws://${address}/?version=2`,
      ALPACA_MARKET_DATA_BASE_URL: url,
      ALPACA_MARKET_DATA_API_KEY_ID: 'local-key',
      ALPACA_MARKET_DATA_API_SECRET_KEY: 'local-secret',
    },
    market,
    failNext: faults.failNext,
    stream,

    async stop(): Promise<void> {
      stream.stop();
      await closeNow(server);
    },
  };
}

export type MarketFeedStandIn = Awaited<ReturnType<typeof startMarketFeedStandIn>>;
