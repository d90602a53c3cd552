import { AppError, errorMessage } from '../shared/errors';

/** Returns the details of an error, such as the message of the agent tool, else its own message. */
export function explainFailure(error: unknown): string {
  const details = error instanceof AppError ? error.details : undefined;
  if (!details) return errorMessage(error, 'unknown reason');
  return typeof details === 'string' ? details : JSON.stringify(details);
}
