import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import { isRecord } from '../shared/value-readers';
import type { AiProviderCatalog } from './catalog';
import { readRequestedSelection } from './selection';

const logger = createLogger('AIProviderConfig');

function reportFailure(what: string, error: unknown) {
  const message = errorMessage(error, `${what}.`);
  logger.error(`${what}:`, message);
  return { success: false, error: message };
}

/** Reads the agents' models, saves the user's choice, and updates an agent's CLI. */
export function registerAiProviderConfigRoutes(app: Express, catalog: AiProviderCatalog): void {
  app.get('/api/ai-provider-config', async ({ query: { refresh } }, reply) => {
    try {
      reply.json(
        await catalog.refreshAiProviderCatalogCache({
          force: refresh === '1' || refresh === 'true',
        }),
      );
    } catch (error) {
      const failure = reportFailure('Failed to load provider config', error);
      reply.status(500).json({ ...catalog.buildAiProviderConfigPayload(), ...failure });
    }
  });

  app.put('/api/ai-provider-config/:provider', (request, reply) => {
    const body: unknown = request.body;
    const selection = readRequestedSelection(isRecord(body) && body['selection']);
    try {
      reply.json(catalog.saveSelection(request.params.provider, selection ?? {}));
    } catch (error) {
      reply.status(400).json(reportFailure('Failed to save provider config', error));
    }
  });

  app.post('/api/ai-provider-config/:provider/update-cli', async (request, reply) => {
    try {
      reply.json(await catalog.updateTool(request.params.provider));
    } catch (error) {
      reply.status(500).json(reportFailure('CLI update failed', error));
    }
  });
}
