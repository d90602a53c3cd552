import type { Response } from 'express';
import type { ApiErrorReply } from '../shared/api';
import { AppError, InvalidInputError, NotFoundError, toApiErrorReply } from '../shared/errors';
import type { Logger } from './logger';

export interface FailureReply {
  logger: Logger;
  /** Begins the log line, such as "Reset failed:". */
  title: string;
  /** Defaults to the status of the error, which is 500 for any but an `AppError`. */
  status?: number;
  /** Built by `toApiErrorReply` by default: the error's message, else the title as a sentence. */
  body?: ApiErrorReply | ({ error: string } & Record<string, unknown>);
}

/** Logs why a route failed and replies. Invalid requests are answered without a log line. */
export function sendFailure(
  reply: Response,
  error: unknown,
  { logger, title, status, body = toApiErrorReply(error, title.replace(/:$/, '.')) }: FailureReply,
): void {
  const isInvalidRequest = error instanceof InvalidInputError || error instanceof NotFoundError;
  if (!isInvalidRequest) logger.error(title, ...describeForLog(error));
  const ownStatus = error instanceof AppError ? error.httpStatus : 500;
  // `success` comes first, and the body can't override it.
  const failure = Object.assign({ success: false }, body, { success: false });
  reply.status(status ?? ownStatus).json(failure);
}

/** An `AppError` explains itself; any other error needs its stack. */
function describeForLog(error: unknown): unknown[] {
  if (!(error instanceof AppError)) return [error];
  return error.details === undefined ? [error.message] : [error.message, error.details];
}
