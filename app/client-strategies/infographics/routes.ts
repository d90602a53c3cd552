import type { Express } from 'express';
import { createLogger } from '../../platform/logger';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import { NotFoundError } from '../../shared/errors';
import { isRecord } from '../../shared/value-readers';
import type { StrategyStore } from '../strategy-store';
import { drawInfographic } from './draw';
import { isInfographicName, GENERATED_INFOGRAPHIC_DIR } from './files';
import { buildStrategyInfographicPrompt, titleOf } from './strategy-prompt';

/** Public, since the page loads the images with plain <img> elements. */
export function registerInfographicFileRoute(application: Express): void {
  application.get('/src/images/generated/:filename', (request, reply, next) => {
    const { filename } = request.params;
    if (!isInfographicName(filename)) {
      reply.status(400).json({ success: false, error: 'Invalid image filename.' });
      return;
    }
    reply.sendFile(filename, { root: GENERATED_INFOGRAPHIC_DIR }, (failure) => {
      if (!failure) return;
      if (reply.headersSent) return next(failure);
      reply.status(404).json({ success: false, error: 'Generated infographic not found.' });
    });
  });
}

/** This route requires a signed-in user. */
export function registerInfographicRoute(application: Express, store: StrategyStore): void {
  /**
   * A strategy in the request body is stored first, because Codex reads it from the strategies
   * file.
   */
  async function findStrategy(id: string, body: unknown): Promise<ClientStrategyDocument> {
    const given = isRecord(body) ? body['strategy'] : undefined;
    const strategy =
      isRecord(given) && given['id'] === id
        ? await store.adopt(given as unknown as ClientStrategyDocument)
        : await store.find(id);
    if (!strategy) throw new NotFoundError('Strategy not found for infographic generation.');
    return strategy;
  }

  application.post(
    '/api/client-strategies/:id/infographic',
    drawInfographic({
      logger: createLogger('StrategyInfographic'),
      find: findStrategy,
      nameOf: titleOf,
      buildPrompt: buildStrategyInfographicPrompt,
      save: (id, infographic) => store.saveStrategyInfographic(id, infographic),
      failureText: 'Failed to generate strategy infographic.',
    }),
  );
}
