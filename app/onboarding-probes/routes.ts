import type { Express } from 'express';
import { registerAgentRoutes } from './agent-routes';
import { registerBrokerTestRoutes } from './broker-routes';
import type { OnboardingRouteOptions } from './types';

/** The routes under `/api/onboarding`. They need no token: the wizard runs before sign-in. */
export function registerOnboardingRoutes(
  application: Express,
  options: OnboardingRouteOptions,
): void {
  registerAgentRoutes(application);
  registerBrokerTestRoutes(application, options);
}
