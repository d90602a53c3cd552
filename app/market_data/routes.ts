import type { Express, RequestHandler } from 'express';
import { signalOfDisconnect } from '../platform/http-application';
import { handleHistoricalBars } from './historical-bars-route';
import { handleOhlcData } from './ohlc-route';
import { handlePreviousCloses } from './previous-closes-route';
import type { MarketDataRoute, RouteContext } from './route-context';

export type MarketDataRouteDependencies = Omit<RouteContext, 'now'> & { now?: () => number };

export function registerMarketDataRoutes(
  application: Express,
  { now = Date.now, ...dependencies }: MarketDataRouteDependencies,
): void {
  const context = { ...dependencies, now };

  function createHandler(route: MarketDataRoute): RequestHandler {
    return async (request, reply) => {
      const signal = signalOfDisconnect(reply);
      try {
        await route(context, request, reply, signal);
      } catch (error) {
        // After a disconnect there is no recipient for the error.
        if (!signal.aborted) throw error;
      }
    };
  }

  application.get(
    '/api/strategy-backtest/historical-bars{/:symbol}',
    createHandler(handleHistoricalBars),
  );
  application.get('/api/trading-monitor/ohlc-data{/:symbol}', createHandler(handleOhlcData));
  application.post('/api/trading-monitor/previous-closes', createHandler(handlePreviousCloses));
}
