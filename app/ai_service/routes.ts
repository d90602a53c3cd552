/*
 * Registers three GET endpoints that report on capabilities and runs but never start a run. Run
 * data comes from the service's memory.
 */
import type { Express } from 'express';
import { AI_PROVIDER_IDS } from '../shared/ai-providers';
import { NotFoundError } from '../shared/errors';
import { AI_CAPABILITIES } from './capabilities';
import type { AiIntegrationService } from './service';

const RECENT_RUNS_LIMIT = 10;

/** Routes that list the capabilities and the recent runs. */
export function registerAiServiceRoutes(application: Express, service: AiIntegrationService): void {
  const stamp = () => ({ timestamp: new Date().toISOString() });

  application.get('/api/ai/service/capabilities', (_request, reply) => {
    const recentRuns = service.listRuns(RECENT_RUNS_LIMIT);
    const overview = { providers: AI_PROVIDER_IDS, capabilities: AI_CAPABILITIES, recentRuns };
    reply.json({ success: true, ...overview, ...stamp() });
  });
  application.get('/api/ai/runs', ({ query }, reply) => {
    // Passed on raw, since `listRuns` converts the value and applies the default and the minimum.
    reply.json({ success: true, runs: service.listRuns(query['limit']), ...stamp() });
  });
  application.get('/api/ai/runs/:runId', ({ params }, reply) => {
    // Also finds runs in progress, which the list leaves out. An ended run gives 404 once 100
    // newer ones have ended.
    const run = service.getRun(params.runId);
    if (!run) throw new NotFoundError('AI run not found');
    reply.json({ success: true, run });
  });
}
