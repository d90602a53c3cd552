import type { RequestHandler } from 'express';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { toApiErrorReply } from '../shared/errors';

const logger = createLogger('ClientStrategies');

/** Wraps a route: replies with its result, or with its error. */
export function answerWith(
  makeReply: (request: Parameters<RequestHandler>[0]) => Promise<object>,
): RequestHandler {
  return async (request, reply) => {
    let answer: object;
    try {
      answer = await makeReply(request);
    } catch (error) {
      const title = `${request.method} ${request.path} failed:`;
      const body = toApiErrorReply(error, 'The request failed.');
      sendFailure(reply, error, { logger, title, body });
      return;
    }
    reply.json(answer);
  };
}
