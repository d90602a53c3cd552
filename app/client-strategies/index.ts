import type { Express } from 'express';
import { createExecutionLog } from './execution-log';
import type { StrategyExecutionRecord } from '../shared/strategy-executions';
import { recordExecution, registerExecutionRoutes } from './execution-routes';
import { registerInfographicFileRoute, registerInfographicRoute } from './infographics/routes';
import { registerStrategyRoutes } from './strategy-routes';
import { createStrategyStore } from './strategy-store';

/** The strategies that run in the page, the log of their executions, and their infographics. */
export function registerClientStrategyRoutes(application: Express): void {
  const store = createStrategyStore();
  registerInfographicFileRoute(application);
  registerStrategyRoutes(application, store);
  registerInfographicRoute(application, store);
  registerExecutionRoutes(application, createExecutionLog(), store);
}

/** Logs a strategy's order. Throws if it is about to be sent and mustn't be. */
export function logExecution(record: StrategyExecutionRecord): Promise<void> {
  return recordExecution(record, createExecutionLog(), createStrategyStore());
}

export { drawInfographic } from './infographics/draw';
