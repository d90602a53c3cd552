import type { Express } from 'express';
import { registerClientStrategyRoutes } from './client_strategies';

/** All that makes and keeps strategies. Its routes under `/api` stand behind the guard. */
export function registerStrategyLabServer(application: Express): void {
  registerClientStrategyRoutes(application);
}
