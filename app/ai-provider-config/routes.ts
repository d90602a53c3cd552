/*
 * Connects the HTTP API to the catalog: each handler takes its input from the request, calls one
 * catalog method and replies with the resulting payload. Errors are caught in the handler and
 * answered through `sendFailure`.
 */
import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { toApiErrorReply } from '../shared/errors';
import { isRecord } from '../shared/value-readers';
import type { AiProviderCatalog } from './catalog';
import { readRequestedSelection } from './selection';

const logger = createLogger('AIProviderConfig');

/** Routes that list the available models, save the user's selection and update a tool. */
export function registerAiProviderConfigRoutes(app: Express, catalog: AiProviderCatalog): void {
  // Without `refresh=1` or `refresh=true`, the tools are run only if the stored catalog has
  // expired.
  app.get('/api/ai-provider-config', async ({ query: { refresh } }, reply) => {
    try {
      reply.json(
        await catalog.refreshAiProviderCatalogCache({
          force: refresh === '1' || refresh === 'true',
        }),
      );
    } catch (error) {
      // The stored catalog is sent along, so that the client still has models to show. `failure`
      // is spread last to override fields of the same name.
      const failure = toApiErrorReply(error, 'Failed to load provider config.');
      sendFailure(reply, error, {
        logger,
        title: 'Failed to load provider config:',
        status: 500,
        body: { ...catalog.buildAiProviderConfigPayload(), ...failure },
      });
    }
  });

  app.put('/api/ai-provider-config/:provider', (request, reply) => {
    const body: unknown = request.body;
    // `false` is passed on if the body isn't a record. Without a selection, `{}` is saved, which
    // means the defaults.
    const selection = readRequestedSelection(isRecord(body) && body['selection']);
    try {
      reply.json(catalog.saveSelection(request.params.provider, selection ?? {}));
    } catch (error) {
      sendFailure(reply, error, { logger, title: 'Failed to save provider config:', status: 400 });
    }
  });

  app.post('/api/ai-provider-config/:provider/update-cli', async (request, reply) => {
    try {
      reply.json(await catalog.updateTool(request.params.provider));
    } catch (error) {
      sendFailure(reply, error, { logger, title: 'CLI update failed:', status: 500 });
    }
  });
}
