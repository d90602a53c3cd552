/*
 * Reduces telemetry data to allowed names and short, redacted text. `redactTelemetryValue` handles
 * a single text; the other two functions apply it to each line of a stack or to each ordinary text
 * parameter, so the length limit holds per line or value and not for the whole.
 */
import { redactText } from '../../../shared/redaction';
import { TELEMETRY_PARAM_NAMES, type TelemetryParams } from './names';

const MAX_TEXT_LENGTH = 96;
const MAX_STACK_LINES = 20;

/** Our own build info is exempt: redaction would mistake a version for an amount. */
const appTextParams = new Set(['app_version', 'platform', 'build_channel', 'environment']);

export type SanitizedParams = Record<string, string | number | boolean>;

export function redactTelemetryValue(text: string): string {
  return redactText(text, MAX_TEXT_LENGTH, '…');
}

export function redactStackText(stack: string | null | undefined): string | undefined {
  if (!stack) return undefined;
  // Lines are cut to the limit before blank ones are removed, so blank lines count towards the 20.
  return stack
    .split(/\r?\n/)
    .slice(0, MAX_STACK_LINES)
    .map((line) => redactTelemetryValue(line.trim()))
    .filter(Boolean)
    .join('\n');
}

/** Keeps only allowed parameters that have a value, and redacts their text. */
export function sanitizeTelemetryParams(params: TelemetryParams): SanitizedParams {
  const sanitized: SanitizedParams = {};
  for (const [name, value] of Object.entries(params)) {
    if (!TELEMETRY_PARAM_NAMES.has(name) || value === undefined || value === null) continue;
    if (typeof value === 'string') {
      // Build info is restricted by character instead: `1.2.0 beta` becomes `1.2.0_beta`.
      sanitized[name] = appTextParams.has(name)
        ? value.replace(/[^\w.:+-]/g, '_').slice(0, MAX_TEXT_LENGTH)
        : redactTelemetryValue(value);
    } else if (typeof value === 'boolean' || Number.isFinite(value)) {
      // NaN and the infinities fail the check above and are left out.
      sanitized[name] = value;
    }
  }
  return sanitized;
}
