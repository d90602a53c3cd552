import type { Express } from 'express';
import { NotFoundError } from '../shared/errors';
import { AI_CAPABILITIES, aiProviders } from './capabilities';
import type { AiIntegrationService } from './service';

const SHOWN_RUNS = 10;

/** Shows what the agent tools are used for, and how their last runs went. */
export function registerAiServiceRoutes(application: Express, service: AiIntegrationService): void {
  const stamp = () => ({ timestamp: new Date().toISOString() });

  application.get('/api/ai/service/capabilities', (_request, reply) => {
    const recentRuns = service.listRuns(SHOWN_RUNS);
    const about = { providers: aiProviders, capabilities: AI_CAPABILITIES, recentRuns };
    reply.json({ success: true, ...about, ...stamp() });
  });
  application.get('/api/ai/runs', ({ query }, reply) => {
    reply.json({ success: true, runs: service.listRuns(query['limit']), ...stamp() });
  });
  application.get('/api/ai/runs/:runId', ({ params }, reply) => {
    const run = service.getRun(params.runId);
    if (!run) throw new NotFoundError('AI run not found');
    reply.json({ success: true, run });
  });
}
