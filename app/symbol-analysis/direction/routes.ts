/*
 * Accepts prediction requests over HTTP, passes them to `predictDirection` and replies with its
 * result. The start and the end of each run are logged with the same description and the time
 * taken, so that the two lines can be matched.
 */
import type { Express } from 'express';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import { errorText, explainFailure } from '../../shared/errors';
import { predictDirection, type DirectionServices } from './predict';
import { readDirectionRequest } from './request';

const logger = createLogger('AIDirectionPredictor');

export function registerDirectionRoute(application: Express, services: DirectionServices): void {
  application.post('/api/ai/direction-prediction', async ({ body }, reply) => {
    // Stands outside the `try`, so an invalid body is not reported as a failed prediction.
    const request = readDirectionRequest(body);
    const { symbol, horizonMinutes, targetPercent, provider } = request;
    const description = `${symbol}, ${targetPercent}% in ${horizonMinutes} min, by ${provider}`;
    const startedAt = Date.now();
    // A function, because the time must be taken when the run ends, not here.
    const elapsed = () => `after ${Date.now() - startedAt} ms`;
    logger.info(`Request started: ${description}`);
    try {
      reply.json(await predictDirection(request, services));
      logger.info(`Request completed ${elapsed()}: ${description}`);
    } catch (failure) {
      // The body keeps this fixed text as `error`; the actual cause goes into `details`.
      const error = 'Failed to generate AI direction prediction';
      const { code, values } = errorText(failure, error);
      sendFailure(reply, failure, {
        logger,
        title: `Request failed ${elapsed()}: ${description}:`,
        body: { error, code, values, details: explainFailure(failure) },
      });
    }
  });
}
