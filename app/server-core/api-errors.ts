import type { ErrorRequestHandler, Request } from 'express';
import { createLogger } from '../platform/logger';
import type { ApiErrorReply } from '../shared/api';
import { AppError, toApiErrorReply } from '../shared/errors';

const logger = createLogger('API');

/** A JSON parser's message quotes the body, which may contain a secret. */
function withoutBody(error: unknown): unknown {
  const isOfParser = error instanceof SyntaxError && 'body' in error;
  return isOfParser ? new SyntaxError('The body of the request is no valid JSON.') : error;
}

/**
 * Replies to errors thrown by routes under `/api`. An `AppError` with its own status is sent to the
 * caller; any other error is logged, reported and hidden.
 */
export function answerApiErrors(
  reportFault: (request: Request, error: unknown) => void,
): ErrorRequestHandler {
  return (error: unknown, request, reply, _next) => {
    // An aborted request of a disconnected client isn't an error.
    if (reply.destroyed && error instanceof Error && error.name === 'AbortError') return;
    const isAnswer = error instanceof AppError && error.httpStatus !== 500;
    if (isAnswer && !reply.headersSent) {
      reply.status(error.httpStatus).json(toApiErrorReply(error, 'The request failed.'));
      return;
    }
    const fault = withoutBody(error);
    logger.error('Unhandled route error:', fault);
    reportFault(request, fault);
    if (reply.headersSent) {
      // A reply that has begun can only be cut off.
      reply.destroy();
      return;
    }
    const answer: ApiErrorReply = { success: false, error: 'Internal server error.' };
    reply.status(500).json(answer);
  };
}
