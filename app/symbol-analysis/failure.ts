import { AppError, errorMessage } from '../shared/errors';

/** Why an answer failed: what the agent tool said of it, where it said anything. */
export function explainFailure(error: unknown): string {
  const details = error instanceof AppError ? error.details : undefined;
  if (!details) return errorMessage(error, 'unknown reason');
  return typeof details === 'string' ? details : JSON.stringify(details);
}
