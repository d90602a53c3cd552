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

/** Logs that a strategy's order is about to be sent. Throws if it mustn't be. */
export function announceStrategyOrder(record: StrategyExecutionRecord): Promise<void> {
  const announced = { ...record, status: 'submitting' };
  return recordExecution(announced, createExecutionLog(), createStrategyStore());
}

export { drawInfographic } from './infographics/draw';
