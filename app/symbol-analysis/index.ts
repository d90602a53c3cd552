import type { Express } from 'express';
import type { DirectionServices } from './direction/predict';
import { registerDirectionRoute } from './direction/routes';
import { registerNewsRoute } from './news/routes';
import { registerTradeAssistantRoutes } from './trade-assistant/routes';

export { getCustomTextLimit, readOverviewSettings } from './config';
export { explainFailure } from './failure';
export { readContext, readCustomText } from './request-fields';
export { writeOverview } from './overview';

/** What agent tools say about a symbol: a playbook, a direction, the news behind its price. */
export function registerSymbolAnalysisRoutes(
  application: Express,
  services: DirectionServices,
): void {
  registerTradeAssistantRoutes(application, services.aiIntegrationService);
  registerNewsRoute(application, services);
  registerDirectionRoute(application, services);
}
