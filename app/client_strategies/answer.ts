import type { RequestHandler } from 'express';
import { createLogger } from '../platform/logger';
import { AppError, toApiErrorReply } from '../shared/errors';

const logger = createLogger('ClientStrategies');

/**
 * Answers what the route makes of a request. When a file can't be read or written the caller hears
 * why: only the user can mend it.
 */
export function answerWith(
  makeReply: (request: Parameters<RequestHandler>[0]) => Promise<object>,
): RequestHandler {
  return async (request, reply) => {
    let answer: object;
    try {
      answer = await makeReply(request);
    } catch (error) {
      if (error instanceof AppError && error.httpStatus !== 500) throw error;
      logger.error(`${request.method} ${request.path} failed:`, error);
      reply.status(500).json(toApiErrorReply(error, 'The request failed.'));
      return;
    }
    reply.json(answer);
  };
}
