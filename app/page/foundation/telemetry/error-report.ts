/*
 * Turns whatever was thrown into a report of plain, redacted fields. Text passes through the
 * redaction helpers, while `context` and `app` are also reduced to the allowed parameters. The
 * caller supplies the time and the user hash, so the result depends on the arguments alone.
 */
import { redactStackText, redactTelemetryValue, sanitizeTelemetryParams } from './sanitize';
import type { SanitizedParams } from './sanitize';
import type { TelemetryParams } from './names';

export interface ErrorReportOptions {
  /** The error's origin: `api`, `renderer`. */
  source: string;
  /**
   * If omitted, it follows from `fatal`: `fatal` when that is true, otherwise `error`.
   */
  severity?: string;
  fatal?: boolean;
  componentStack?: string | null;
  context?: TelemetryParams;
}

export interface ErrorReport {
  source: string;
  severity: string;
  fatal: boolean;
  name: string;
  message: string;
  stack?: string;
  componentStack?: string;
  context: SanitizedParams;
  app: SanitizedParams;
  /**
   * Left undefined when there is no user, so `JSON.stringify` omits it.
   */
  userHash?: string;
  /** ISO 8601 UTC. */
  occurredAt: string;
}

export function buildErrorReport(
  error: unknown,
  { source, severity, fatal = false, componentStack, context = {} }: ErrorReportOptions,
  about: { app: TelemetryParams; userHash: string | null; now: number },
): ErrorReport {
  // Anything can be thrown, so a value that isn't an `Error` is taken as the message. A thrown
  // `'offline'` gets the name `Error` and keeps its text; a thrown object has no usable text and
  // ends up as `Unknown error`.
  const { name, message, stack } = error instanceof Error ? error : { name: '', message: error };
  const text = typeof message === 'string' ? message : '';
  return {
    source: redactTelemetryValue(source),
    severity: redactTelemetryValue(severity ?? (fatal ? 'fatal' : 'error')),
    fatal,
    name: redactTelemetryValue(name || 'Error'),
    message: redactTelemetryValue(text || 'Unknown error'),
    stack: redactStackText(stack),
    componentStack: redactStackText(componentStack),
    context: sanitizeTelemetryParams(context),
    app: sanitizeTelemetryParams(about.app),
    userHash: about.userHash ?? undefined,
    occurredAt: new Date(about.now).toISOString(),
  };
}
