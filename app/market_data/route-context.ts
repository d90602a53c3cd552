import type { Request, Response } from 'express';
import type { HistoricalBarsSource } from './types';

export interface RouteContext {
  router: HistoricalBarsSource;
  /** The user's trades at the active broker. `loadTrades` is missing if they aren't stored. */
  getTradingPerformanceContext: () => {
    /** `days` are all days with trades, newest first. */
    loadTrades?: (period: { date: string }) => Promise<{ days: string[] }>;
  };
  now: () => number;
}

/** The signal aborts when the client disconnects. */
export type MarketDataRoute = (
  context: RouteContext,
  request: Request,
  reply: Response,
  signal: AbortSignal,
) => Promise<void>;
