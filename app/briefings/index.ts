import type { Express } from 'express';
import { registerDailyBriefingRoutes } from './daily/routes';
import { registerMarketStoryRoute } from './market-story/routes';
import { registerResearchBriefingRoutes } from './research/routes';
import type { BriefingServices } from './types';

export { RESEARCH_CACHE_DIR, sanitizeResearchSymbol } from './research-cache';

/** Long texts written by agent tools: research briefings, the daily brief and the market story. */
export function registerBriefingRoutes(
  application: Express,
  { now = Date.now, ...ai }: Omit<BriefingServices, 'now'> & Partial<BriefingServices>,
): void {
  const services = { ...ai, now };
  registerResearchBriefingRoutes(application, services);
  registerDailyBriefingRoutes(application, services);
  registerMarketStoryRoute(application, services);
}
