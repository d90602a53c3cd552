/** Unwraps the JSON envelope in which Claude Code returns answers and errors. */
import { AppError } from '../../shared/errors';
import { findJsonRecord } from '../../shared/json';
import { isRecord, toFiniteNumberOrNull } from '../../shared/value-readers';
import { parseAnswer } from './answer';

/**
 * Falls back to 502 if the status is missing, not numeric or no HTTP error.
 */
function readStatus(envelope: Record<string, unknown>): number {
  const status = toFiniteNumberOrNull(envelope['api_error_status']) ?? 0;
  return status >= 400 && status <= 599 ? status : 502;
}

/**
 * The order of the checks matters: a bare answer or a structured output is returned before
 * `is_error` is looked at, and `result` is read only after it, since it holds the message when a
 * run fails.
 */
export function openClaudeEnvelope(text: string): Record<string, unknown> {
  const envelope = parseAnswer(text);
  const { verdict, structured_output: structuredOutput, is_error: isError, result } = envelope;
  if (verdict) return envelope;
  if (isRecord(structuredOutput)) return structuredOutput;
  if (isError === true) {
    const details = typeof result === 'string' ? result : JSON.stringify(envelope);
    const httpStatus = readStatus(envelope);
    throw new AppError('Claude Code returned an error', { details, httpStatus });
  }
  if (isRecord(result)) return result;
  // A text result may wrap its JSON in a code fence. An envelope without any answer is returned as
  // it is, and `readPrediction` then rejects it for its missing verdict.
  return typeof result === 'string' && result.trim() ? parseAnswer(result) : envelope;
}

/** Reads the HTTP status from the envelope of a failed run. */
export function readClaudeFailureStatus(output: string) {
  return { httpStatus: readStatus(findJsonRecord(output) ?? {}) };
}
