import type { Express } from 'express';
import { registerAiProviderConfigRoutes, type AiProviderCatalog } from './ai-provider-config';
import { registerClientStrategyRoutes } from './client-strategies';
import { registerCopilotRoutes } from './copilot';

interface StrategyStudioOptions {
  app: Express;
  aiProviders: AiProviderCatalog;
}

/**
 * Registers client strategies, the choice of agent, and the copilot. Call it before the Python lab's
 * routes: the copilot watches the saves that pass through them.
 */
export function registerStrategyLabServer({ app, aiProviders }: StrategyStudioOptions): void {
  registerClientStrategyRoutes(app);
  registerAiProviderConfigRoutes(app, aiProviders);
  registerCopilotRoutes(app, aiProviders);
}
