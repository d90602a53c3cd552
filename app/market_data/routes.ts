import type { Express, RequestHandler } from 'express';
import { signalOfDisconnect } from '../platform/http-application';
import { answerHistoricalBars } from './historical-bars-route';
import { answerOhlcData } from './ohlc-route';
import { answerPreviousCloses } from './previous-closes-route';
import type { RouteAnswer, RouteContext } from './route-context';

export type MarketDataRouteDependencies = Omit<RouteContext, 'now'> & { now?: () => number };

export function registerMarketDataRoutes(
  application: Express,
  { now = Date.now, ...dependencies }: MarketDataRouteDependencies,
): void {
  const context = { ...dependencies, now };

  function answerWith(answer: RouteAnswer): RequestHandler {
    return async (request, reply) => {
      const signal = signalOfDisconnect(reply);
      try {
        await answer(context, request, reply, signal);
      } catch (error) {
        // Nobody is left to hear of it.
        if (!signal.aborted) throw error;
      }
    };
  }

  application.get(
    '/api/strategy-backtest/historical-bars{/:symbol}',
    answerWith(answerHistoricalBars),
  );
  application.get('/api/trading-monitor/ohlc-data{/:symbol}', answerWith(answerOhlcData));
  application.post('/api/trading-monitor/previous-closes', answerWith(answerPreviousCloses));
}
