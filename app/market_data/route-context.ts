import type { Request, Response } from 'express';
import type { HistoricalBarsSource } from './types';

export interface RouteContext {
  router: HistoricalBarsSource;
  /** The user's trades at the active broker; without `loadTrades` where none are kept. */
  getTradingPerformanceContext: () => {
    /** `days` are all that have trades, the newest first. */
    loadTrades?: (period: { date: string }) => Promise<{ days: string[] }>;
  };
  now: () => number;
}

/** The signal aborts when the client goes away. */
export type RouteAnswer = (
  context: RouteContext,
  request: Request,
  reply: Response,
  signal: AbortSignal,
) => Promise<void>;
