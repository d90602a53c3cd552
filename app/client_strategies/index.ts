import type { Express } from 'express';
import { createExecutionLog } from './execution-log';
import { registerExecutionRoutes } from './execution-routes';
import { registerPictureFileRoute, registerPictureRoute } from './pictures/picture-routes';
import { registerStrategyRoutes } from './strategy-routes';
import { createStrategyStore } from './strategy-store';

/** The strategies that the page runs, what became of their signals, and their pictures. */
export function registerClientStrategyRoutes(application: Express): void {
  const store = createStrategyStore();
  registerPictureFileRoute(application);
  registerStrategyRoutes(application, store);
  registerPictureRoute(application, store);
  registerExecutionRoutes(application, createExecutionLog());
}
