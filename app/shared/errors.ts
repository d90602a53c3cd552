import type { ApiErrorReply } from './api';

export interface AppErrorOptions {
  httpStatus?: number;
  /** Machine-readable, such as `BETA_ACCESS_DENIED`. */
  code?: string;
  details?: ApiErrorReply['details'];
  /** The underlying error. */
  cause?: unknown;
}

/**
 * A failure whose message is meant for the user. Names are written out, because a minified build
 * renames the classes.
 */
export class AppError extends Error {
  override name = 'AppError';
  readonly httpStatus: number;
  readonly code: string | undefined;
  readonly details: ApiErrorReply['details'];

  constructor(message: string, options: AppErrorOptions = {}) {
    super(message, 'cause' in options ? { cause: options.cause } : undefined);
    this.httpStatus = options.httpStatus ?? 500;
    this.code = options.code;
    this.details = options.details;
  }
}

/** The caller's input is invalid. */
export class InvalidInputError extends AppError {
  override name = 'InvalidInputError';

  constructor(message: string, options: AppErrorOptions = {}) {
    super(message, { httpStatus: 400, ...options });
  }
}

export class NotFoundError extends AppError {
  override name = 'NotFoundError';

  constructor(message: string, options: AppErrorOptions = {}) {
    super(message, { httpStatus: 404, ...options });
  }
}

/** A request went out and no reply came, so its outcome is unknown. */
export class UnansweredError extends AppError {
  override name = 'UnansweredError';
}

/** The request has certainly not gone out, so it may be sent again. */
export class NotSentError extends AppError {
  override name = 'NotSentError';
}

/** Returns the message of any thrown value, or the fallback when it has none. */
export function errorMessage(error: unknown, fallback: string): string {
  if (typeof error === 'string') return error || fallback;
  if (typeof error !== 'object' || error === null || !('message' in error)) return fallback;
  return typeof error.message === 'string' && error.message ? error.message : fallback;
}

/** Builds the body of an error response, omitting fields without a value. */
export function toApiErrorReply(error: unknown, fallback: string): ApiErrorReply {
  const reply: ApiErrorReply = { success: false, error: errorMessage(error, fallback) };
  if (error instanceof AppError) {
    if (error.code !== undefined) reply.code = error.code;
    if (error.details !== undefined) reply.details = error.details;
  }
  return reply;
}
