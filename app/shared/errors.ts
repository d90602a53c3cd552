import type { ApiErrorReply, FailedOutcome } from './api';
import type { CodedText, TextValues } from './coded-texts';

export interface AppErrorOptions {
  httpStatus?: number;
  /** Machine-readable, such as `BETA_ACCESS_DENIED`. */
  code?: string;
  details?: ApiErrorReply['details'];
  /** Of an order, a change or a cancel. Defaults to `refused`. */
  outcome?: FailedOutcome;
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
  readonly values: TextValues | undefined;
  readonly details: ApiErrorReply['details'];
  readonly outcome: FailedOutcome | undefined;

  constructor(message: string | CodedText, options: AppErrorOptions = {}) {
    const { text, code, values }: CodedText =
      typeof message === 'string' ? { text: message } : message;
    super(text, 'cause' in options ? { cause: options.cause } : undefined);
    this.httpStatus = options.httpStatus ?? 500;
    this.code = options.code ?? code;
    this.values = values;
    this.details = options.details;
    this.outcome = options.outcome;
  }
}

export class InvalidInputError extends AppError {
  override name = 'InvalidInputError';

  constructor(message: string | CodedText, options: AppErrorOptions = {}) {
    super(message, { httpStatus: 400, ...options });
  }
}

export class NotFoundError extends AppError {
  override name = 'NotFoundError';

  constructor(message: string | CodedText, options: AppErrorOptions = {}) {
    super(message, { httpStatus: 404, ...options });
  }
}

/** Returns what became of the order, change or cancel that has failed with this error. */
export function outcomeOf(error: unknown): FailedOutcome {
  // An unexpected error may have come after the request went out.
  return error instanceof AppError ? (error.outcome ?? 'refused') : 'unknown';
}

/** Returns the message of any thrown value, or the fallback when it has none. */
export function errorMessage(error: unknown, fallback: string): string {
  if (typeof error === 'string') return error || fallback;
  if (typeof error !== 'object' || error === null || !('message' in error)) return fallback;
  return typeof error.message === 'string' && error.message ? error.message : fallback;
}

/** Returns an error's details, such as the output of an agent's tool, else its message. */
export function explainFailure(error: unknown, fallback = 'unknown reason'): string {
  return (error instanceof AppError && error.details) || errorMessage(error, fallback);
}

/** Like `errorMessage`, with what another language needs. */
export function errorText(error: unknown, fallback: string): CodedText {
  const text = errorMessage(error, fallback);
  return error instanceof AppError ? { text, code: error.code, values: error.values } : { text };
}

/** Builds the body of an error response. JSON omits the fields without a value. */
export function toApiErrorReply(error: unknown, fallback: string): ApiErrorReply {
  const { text, code, values } = errorText(error, fallback);
  const { details, outcome } = error instanceof AppError ? error : {};
  return { success: false, error: text, code, values, details, outcome };
}
