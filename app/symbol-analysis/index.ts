/*
 * Joins the AI analyses of a symbol into one entry point: it adds their routes to the Express
 * application and passes on the few helpers that other code needs.
 */
import type { Express } from 'express';
import type { DirectionServices } from './direction/predict';
import { registerDirectionRoute } from './direction/routes';
import { registerNewsRoute } from './news/routes';
import { registerTradeAssistantRoutes } from './trade-assistant/routes';

export { getCustomTextLimit, readOverviewSettings } from './config';
export { readContext, readCustomText } from './request-fields';
export { writeOverview } from './overview';

/** Registers the AI analyses of a symbol: trade assistant, direction prediction and news. */
export function registerSymbolAnalysisRoutes(
  application: Express,
  services: DirectionServices,
): void {
  registerTradeAssistantRoutes(application, services.aiIntegrationService);
  // The whole `services` object fits here because it includes the `aiProviders` that the news
  // research needs.
  registerNewsRoute(application, services);
  registerDirectionRoute(application, services);
}
