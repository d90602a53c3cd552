import { AppError, type AppErrorOptions } from '../../shared/errors';

/** Thrown if a copilot turn returns no answer. */
export class CopilotError extends AppError {
  override name = 'CopilotError';
  /** When a usage limit resets, ISO 8601. Null if unknown. */
  readonly retryAt: string | null;

  constructor(message: string, options: AppErrorOptions & { retryAt?: string | null } = {}) {
    super(message, options);
    this.retryAt = options.retryAt ?? null;
  }
}

/** The error of an aborted turn. Callers detect it by its name, like any other `AbortError`. */
export function createWatchlistCopilotAbortError(): Error {
  return Object.assign(new Error('Request aborted.'), { name: 'AbortError', code: 'ABORT_ERR' });
}

/** `cause` is the failure that the tool was retrying, if any. */
export function createTimeoutError(timeoutMs: number, cause: string): CopilotError {
  const message = `Watchlist copilot timed out after ${timeoutMs}ms`;
  return new CopilotError(cause ? `${message}. ${cause}` : message, { httpStatus: 504 });
}

/** Returns whether a turn failed because the agent's command wasn't found. */
export function isWatchlistCopilotMissingCliError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { code, message } = error as { code?: unknown; message?: unknown };
  const signs = /\bENOENT\b|command not found|is not recognized|no such file or directory/i;
  return code === 'ENOENT' || (typeof message === 'string' && signs.test(message));
}
